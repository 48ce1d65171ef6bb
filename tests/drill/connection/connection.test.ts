/**
 * Throws random taps and faults at a connection, so quickly that they land inside each other's waits.
 * No tunnel may come up that nobody wants (`wish.ts`), nor stay on another server than the member has picked (`pick.ts`).
 * The rest is judged every second (`judge.ts`), and when all faults have ended (`play.ts`).
 *
 *   DRILL_SEEDS=1-2000 npx jest drill/connection            other seeds, in one process of half a gigabyte
 *   DRILL_SEEDS=17 DRILL_LOG=1 npx jest drill/connection    one seed again, with the app's log between the moves
 */
import { testSeeds } from '../seeds';
import type * as Play from './play';

testSeeds('1-40', () => jest.requireActual<typeof Play>('./play'));
