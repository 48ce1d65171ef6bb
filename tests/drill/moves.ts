/*
 * Picks and performs random moves against a simulated phone: engine calls, network changes, app
 * state changes and taps. makeOneOf draws a group, then a move from it, and turns the move's name
 * and return value into one line of text. Moves run for their side effects, and nothing here
 * awaits them.
 */
import type { Play } from '@/platform/simulated';
import { changeAppState, currentAppState } from '@/tests/platform/app-state';
import { changeNetwork } from '@/tests/platform/network-state';
import type { startSimulatedEngine } from '@/tests/platform/simulated-engine';
import type { Random } from './random';

/** Does something, and answers what a reader of the failure needs to know beyond the move's name. */
export type Move<Phone> = (phone: Phone, random: Random) => unknown;
export type Moves<Phone> = Record<string, Move<Phone>>;

type AnyMove = Move<{ engine: ReturnType<typeof startSimulatedEngine> }>;

const SLOW: readonly [Play, ...Play[]] = [
  { delayMs: 400 },
  { delayMs: 3_000 },
  { delayMs: 12_000 },
  { delayMs: 28_000 },
];
const FAILING: readonly [Play, ...Play[]] = [
  { fails: 'sing_box_dial_error' },
  { fails: 'sing_box_dial_error', delayMs: 2_000 },
  { fails: 'sing_box_dial_error', works: true },
];

/**
 * Starts the work without waiting for it and hands back the choice, so that the drawn value ends
 * up in the move's text.
 */
export function choose<T>(choice: T, work: (choice: T) => unknown): T {
  void work(choice);
  return choice;
}

/** The user can tap only on what he sees. */
export const tapOn =
  <Screen>(work: (screen: Screen, random: Random) => unknown): Move<{ screen(): Screen | null }> =>
  (phone, random) => {
    const screen = phone.screen();
    return screen && currentAppState() === 'active' ? work(screen, random) : 'unseen';
  };

export const engineCall: AnyMove = ({ engine }, { pick }) => {
  const operation = pick(['buildEngineProfile', 'setProfile', 'boxOpen', 'boxOpen', 'boxClose', 'getStatus'] as const);
  // SLOW stands twice in the list, which tilts the draw towards delays over failures.
  return [operation, choose(pick(pick([SLOW, SLOW, FAILING])), (play) => engine.playNext(operation, play))];
};

/**
 * Either type sets isConnected, so this move also ends an earlier offline.
 */
export const network: AnyMove = (_, { pick }) =>
  choose(pick(['wifi', 'cellular']), (type) => changeNetwork({ type, isConnected: true }));

export const offline: AnyMove = () => changeNetwork({ isConnected: false });
export const systemStop: AnyMove = ({ engine }) => engine.stopTunnel('revoked');
export const background: AnyMove = () => changeAppState('background');
export const foreground: AnyMove = () => changeAppState('active');

/** Makes one move of one of the groups, and says which. */
export function makeOneOf<Phone>(groups: readonly [Moves<Phone>, ...Moves<Phone>[]], phone: Phone, random: Random) {
  const moves = Object.entries(random.pick(groups));
  // With 4 moves and a draw of 0.6, floor(2.4) takes index 2; an empty group falls back to 'none'.
  const [name, move] = moves[Math.floor(random.next() * moves.length)] ?? ['none', () => undefined];
  // JSON.stringify gives undefined for a move that returns undefined, hence the empty text.
  return `${name} ${JSON.stringify(move(phone, random)) ?? ''}`;
}
