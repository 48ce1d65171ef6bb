/*
 * Drives fresh sessions against a fake HTTP service and in-memory stores, and checks the requests,
 * the logged outcomes and the stored record. Each test makes its own session, since the counters
 * and the last ticket live inside it, while the stores and mocks are shared and set up again
 * before each test. Time is faked, so a deadline passes only when a test advances it.
 */
import { reply, setHttpFetch, type HttpFetch } from '@/tests/platform/http';
import { stored } from '@/tests/platform/key-value';
import { native } from '@/tests/platform/native-modules';
import { secrets } from '@/tests/platform/secure-store';
import { logApp } from '@/utils/logger';
import { LAST_TICKET_KEY } from './last-ticket';
import { createMemberSession } from './session';

// Jest hoists this call above the imports, so the session module already loads with the mocked
// logger.
jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

/**
 * Exactly 32 characters must follow the prefix, or isConnectionRef refuses the reference.
 */
const REF = `vc_${'a'.repeat(32)}`;
const OTHER_REF = `vc_${'b'.repeat(32)}`;
const fetch = jest.fn<ReturnType<HttpFetch>, Parameters<HttpFetch>>();

/** What the service was told, and how each notice ended. */
const sent = () => fetch.mock.calls.map(([url, { body }]) => [url, JSON.parse(String(body)) as unknown]);
const outcomes = () => jest.mocked(logApp).mock.calls.map(([level, , data]) => ({ level, ...(data as object) }));

/** A service that answers nothing until the request is aborted. */
const silent: HttpFetch = (_, { signal }) =>
  new Promise((_resolve, reject) => signal?.addEventListener('abort', () => reject(new Error('Aborted'))));

beforeEach(() => {
  jest.useFakeTimers();
  jest.clearAllMocks();
  stored.clear();
  secrets.set('member_token', 'T').set('device_fingerprint', 'lt:device');
  native.box = { rc: { u: 'https://api.test' } };
  // clearAllMocks keeps implementations, so mockReset is needed to drop one that an earlier test
  // left, such as the silent service.
  fetch.mockReset().mockResolvedValue(reply(200, { code: 0, data: null }));
  setHttpFetch(fetch);
});
afterEach(() => jest.useRealTimers());

function connected(endpoint = 'https://tickets.test/v1/ticket', ref = REF) {
  const session = createMemberSession();
  // The connect is noted while the arguments are evaluated, so its count of closes still matches
  // and the ticket is no orphan.
  session.noteMemberTicketIssued(7, endpoint, session.noteMemberConnectStart(), ref);
  return session;
}

test('an ended connection is reported once, to the host that issued its ticket', async () => {
  const session = connected();
  expect(stored.get(LAST_TICKET_KEY)).toBe(JSON.stringify({ nodeId: 7, base: 'https://tickets.test', ref: REF }));
  const close = session.noteMemberTerminalClose();
  // Both calls pick up the same ticket before either waits. The first to go on clears it, and the
  // other then stops before sending.
  await Promise.all([1, 2].map(() => session.notifyMemberDisconnect('user_disconnect', close)));
  const body = { deviceId: 'lt:device', nodeId: 7, platform: 'Android', connectionRef: REF };
  expect(sent()).toEqual([['https://tickets.test/api/connection/disconnect', body]]);
  expect(stored.size).toBe(0);

  // A relative endpoint has no origin to keep, so the request falls back to the configured host.
  await connected('/api/connection/ticket').notifyMemberDisconnect('session_end:explicit_logout');
  expect(sent()[1]?.[0]).toBe('https://api.test/api/connection/disconnect');
});

test('retries are wanted until a terminal close or a newer connect', () => {
  const { noteMemberConnectStart, noteMemberTerminalClose, ...session } = createMemberSession();
  // The default generation is read after the argument has noted its connect: the first check holds
  // 0 closes and generation 1, the second 0 and 2.
  const isWanted = (closes: number, gen = session.memberConnectGen()) => () =>
    session.memberTicketRetryStillWanted(closes, gen);
  const first = isWanted(noteMemberConnectStart());
  expect(first()).toBe(true);
  const second = isWanted(noteMemberConnectStart());
  expect([first(), second()]).toEqual([false, true]);
  noteMemberTerminalClose();
  expect(second()).toBe(false);
});

test.each([
  ['is reported at once', REF, false, 1, [{ level: 'info', outcome: 'sent', reason: 'orphan_ticket' }]],
  ['is left to the newer connect', REF, true, 0, []],
  ['without a reference cannot be reported', undefined, false, 0, [{ outcome: 'skip', why: 'no_ref' }]],
  ['with a broken reference neither', 'vc_short', false, 0, [{ why: 'ref_rejected' }, { why: 'no_ref' }]],
])('a ticket that comes after the terminal close %s', async (_, ref, hasNewer, requests, expected) => {
  const session = createMemberSession();
  // The count is 0 here and 1 after the close, which makes the ticket an orphan.
  const closes = session.noteMemberConnectStart();
  session.noteMemberTerminalClose();
  if (hasNewer) session.noteMemberConnectStart();
  session.noteMemberTicketIssued(7, null, closes, ref);
  // The orphan's notice starts without a promise to await, so this lets its pending steps run.
  await jest.advanceTimersByTimeAsync(0);
  expect(fetch).toHaveBeenCalledTimes(requests);
  expect(outcomes()).toEqual(expected.map((fields) => expect.objectContaining(fields)));
});

// One character too many costs a record only its reference, but a node number stored as text makes
// the whole record useless.
test.each([
  [JSON.stringify({ nodeId: 7, base: 'https://tickets.test', ref: REF }), { outcome: 'sent', node_id: 7 }],
  [JSON.stringify({ nodeId: 7, ref: `${REF}a` }), { outcome: 'skip', why: 'no_ref' }],
  [JSON.stringify({ nodeId: '7', ref: REF }), { outcome: 'skip', why: 'no_node' }],
  ['{', { outcome: 'skip', why: 'no_node' }],
])('of an earlier run, %s leads to %j', async (text, expected) => {
  stored.set(LAST_TICKET_KEY, text);
  await createMemberSession().notifyMemberDisconnect('user_disconnect');
  expect(outcomes()).toEqual([expect.objectContaining(expected)]);
});

test('a service that does not answer is given up after four seconds', async () => {
  fetch.mockImplementation(silent);
  const notice = connected().notifyMemberDisconnect('user_disconnect');
  // Awaiting the notice first would hang, as nothing else moves the fake clock.
  await jest.advanceTimersByTimeAsync(4_000);
  await notice;
  expect(outcomes()).toEqual([expect.objectContaining({ level: 'warn', outcome: 'fail', code: 'TIMEOUT' })]);
  // The record went before the request was sent, and a timeout does not bring it back.
  expect([stored.size, jest.getTimerCount()]).toEqual([0, 0]);
});

test.each([
  ['is told later', null, REF],
  ['is forgotten when the new one has its ticket', OTHER_REF, OTHER_REF],
])('a new connect ends the notice under way, and the old connection %s', async (_, newRef, expected) => {
  fetch.mockImplementationOnce(silent);
  const session = connected();
  const notice = session.notifyMemberDisconnect('user_disconnect');
  // The request must be under way before the next connect, or there would be nothing to abort.
  await jest.advanceTimersByTimeAsync(0);
  const closes = session.noteMemberConnectStart();
  // This ticket is in place before the aborted notice settles, so the old one is not put back.
  if (newRef) session.noteMemberTicketIssued(8, null, closes, newRef);
  await notice;
  expect(outcomes()).toEqual([expect.objectContaining({ level: 'warn', outcome: 'aborted' })]);
  await session.notifyMemberDisconnect('user_disconnect');
  expect(sent()[1]?.[1]).toMatchObject({ connectionRef: expected });
});

test('a new connect before the notice leaves the record alone; without a token nothing is sent', async () => {
  const session = connected();
  const notice = session.notifyMemberDisconnect('user_disconnect');
  // The notice is still waiting for the device's fingerprint, so it sees the newer generation
  // before it clears the record.
  session.noteMemberConnectStart();
  await notice;
  expect(stored.size).toBe(1);
  secrets.clear();
  await session.notifyMemberDisconnect('user_disconnect');
  expect(outcomes()).toMatchObject([{ why: 'new_connect' }, { why: 'no_token' }]);
  expect(fetch).not.toHaveBeenCalled();
});
