/**
 * Throws random taps and faults at the supervised connection of a brand without member sign-in.
 *
 *   DRILL_SEEDS=1-1000 npx jest drill/supervision            other seeds
 *   DRILL_SEEDS=17 DRILL_LOG=1 npx jest drill/supervision    one seed again, with the app's log between the moves
 */
import { testSeeds } from '../seeds';
import type * as Play from './play';

testSeeds('1-24', () => jest.requireActual<typeof Play>('./play'));
