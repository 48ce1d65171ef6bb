/*
 * Runs safeStopVpn against an engine that has only the two calls it uses, and checks which pairs
 * of stop outcome and status count as a verified stop. The native box is present by default;
 * engine and box are shared module state, so both are reset after each test.
 */
import { native } from '@/tests/platform/native-modules';
import { provideEngine, type TunnelEngine, type VpnStopOutcome } from '@/utils/tunnel/engine';
import { safeStopVpn } from '.';

const never = () => new Promise<never>(() => undefined);

/**
 * Unless a test gives a status, the question stays open, so a stop that gets as far as asking runs
 * into the status deadline.
 */
function engine(closeWithOutcome: () => Promise<unknown>, getStatus: () => Promise<unknown> = never): void {
  provideEngine({ closeWithOutcome, getStatus } as unknown as TunnelEngine);
}

const outcome =
  (stage: VpnStopOutcome['stage'], more: Partial<VpnStopOutcome> = {}) =>
  async () => ({
    stage,
    elapsedMs: 5,
    message: '',
    ...more,
  });

beforeEach(() => {
  jest.useFakeTimers();
  native.box = {};
});
afterEach(() => {
  jest.useRealTimers();
  native.box = null;
  provideEngine(null);
});

async function stop() {
  const result = safeStopVpn('user', 'terminal_down');
  // Covers both deadlines in a row: 10 s for the stop and 3 s for the status.
  await jest.advanceTimersByTimeAsync(13_000);
  expect(jest.getTimerCount()).toBe(0);
  return result;
}

// Statuses are compared by exact spelling, so "Disconnected" fails, and a status that is no string
// reads as "unknown". A stop that timed out still passes once the engine reads as down.
test.each([
  ['clean', 'disconnected', { ok: true, phase: 'terminal_verified' }],
  ['already_down', 'notInitialized', { ok: true, finalStatus: 'notInitialized' }],
  ['clean', 'connected', { phase: 'verify_terminal', code: 'STATUS_UNCONFIRMED', stopIssued: true }],
  ['already_down', 'Disconnected', { phase: 'verify_terminal', code: 'STATUS_UNCONFIRMED', stopIssued: false }],
  ['stop_timeout', 'disconnected', { ok: true }],
  ['stop_timeout', 'disconnecting', { phase: 'stop_tunnel', code: 'STOP_TIMEOUT', stopIssued: true }],
  ['clean', 7, { ok: false, finalStatus: 'unknown' }],
] as const)('a stop that ends "%s" with the engine "%s"', async (stage, status, expected) => {
  engine(outcome(stage), async () => status);
  expect(await stop()).toMatchObject({ reason: 'user', intent: 'terminal_down', ...expected });
});

// Only the last row gets as far as the status; the others are settled by the stop's outcome alone.
test.each([
  ['on-demand left on', outcome('clean', { onDemandDisabled: false }), 'disable_on_demand', 'FAIL_CLOSED'],
  ['a stop refused', outcome('fail_closed', { finalStatus: 'connected' }), 'disable_on_demand', 'FAIL_CLOSED'],
  ['a native time-out', outcome('timeout'), 'stop_tunnel', 'STATUS_UNCONFIRMED'],
  ['a stop that fails', () => Promise.reject(new Error('gone')), 'stop_tunnel', 'STATUS_UNCONFIRMED'],
  ['a stop that never settles', never, 'stop_tunnel', 'STATUS_UNCONFIRMED'],
  ['a status that never comes', outcome('clean'), 'verify_terminal', 'STATUS_UNCONFIRMED'],
])('%s is no verified stop', async (_, close, phase, code) => {
  engine(close);
  expect(await stop()).toMatchObject({ ok: false, phase, code, retryable: true });
});

test('without a native part the tunnel is down', async () => {
  // No engine is provided here: the answer must come before the engine is asked for.
  native.box = null;
  const nativeOutcome = { stage: 'already_down' };
  expect(await stop()).toMatchObject({ ok: true, finalStatus: 'disconnected', nativeOutcome });
});
