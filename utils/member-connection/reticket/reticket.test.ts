/*
 * Checks how long the mailbox keeps a request, when a recent ticket answers a new one, and who may
 * remove the handler. Each test gets a mailbox of its own, so no state carries over. Where age
 * matters, times are passed in as plain numbers and the clock is not asked.
 */
import { createReticketMailbox, type MemberReticketReason } from './mailbox';

let mailbox = createReticketMailbox();
beforeEach(() => {
  mailbox = createReticketMailbox();
});

// The limit itself still counts as recent; one millisecond more does not.
test.each([
  [120_000, 'redeem'],
  [120_001, null],
])('the newest request waits for two minutes and is taken once: after %i ms it is %s', (laterMs, expected) => {
  mailbox.requestMemberReticket('purchase', 0);
  expect(mailbox.requestMemberReticket('redeem', 1_000)).toBe('pending');
  expect(mailbox.takeMemberReticket(1_000 + laterMs)).toBe(expected);
  // The request would be recent at this time, but the first take has emptied the mailbox, even
  // where it returned null.
  expect(mailbox.takeMemberReticket(1_000)).toBeNull();
});

// One ticket serves both only if either side is a gained entitlement. Two purchases need a ticket
// each, even 1 ms apart.
test.each<[MemberReticketReason, MemberReticketReason, number, string]>([
  ['purchase', 'entitlement_gained', 120_000, 'deduped'],
  ['entitlement_gained', 'redeem', 120_000, 'deduped'],
  ['purchase', 'purchase', 1, 'pending'],
  ['purchase', 'entitlement_gained', 120_001, 'pending'],
])('after a ticket for %s, a request for %s %i ms later is %s', (served, why, at, expected) => {
  mailbox.noteMemberReticketOk(served, 0);
  expect(mailbox.requestMemberReticket(why, at)).toBe(expected);
  expect(mailbox.takeMemberReticket(at)).toBe(expected === 'pending' ? why : null);
});

test('the handler finds the request inside the call, and only its owner can take it away', () => {
  const taken: unknown[] = [];
  const handler = () => void taken.push(mailbox.takeMemberReticket());
  mailbox.setMemberReticketHandler(handler);
  // A function other than the one that was set, so the handler stays.
  mailbox.clearMemberReticketHandler(() => undefined);
  expect(mailbox.requestMemberReticket('purchase')).toBe('kicked');
  mailbox.clearMemberReticketHandler(handler);
  expect(mailbox.requestMemberReticket('redeem')).toBe('pending');
  expect(taken).toEqual(['purchase']);
});

test('the next account inherits neither a request nor a success', () => {
  mailbox.requestMemberReticket('purchase');
  mailbox.noteMemberReticketOk('entitlement_gained');
  mailbox.resetMemberReticketForSessionEnd();
  expect(mailbox.takeMemberReticket()).toBeNull();
  // Had the success survived the reset, this request would be "deduped".
  expect(mailbox.requestMemberReticket('redeem')).toBe('pending');
});
