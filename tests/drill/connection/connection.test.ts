/**
 * Throws random taps and faults at a connection, so quickly that they land inside each other's waits.
 *
 *   DRILL_SEEDS=1-2000 npx jest drill/connection            other seeds
 *   DRILL_SEEDS=17 DRILL_LOG=1 npx jest drill/connection    one seed again, with the app's log between the moves
 */
import { testSeeds } from '../seeds';
import type * as Play from './play';

testSeeds('1-40', () => jest.requireActual<typeof Play>('./play'));
