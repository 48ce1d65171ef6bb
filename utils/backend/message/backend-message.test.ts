import { heartbeatDisconnectDisplayText, parseDenyPayload, TicketDenyError } from '.';

function denialOf(body: unknown): TicketDenyError | null {
  const denial = parseDenyPayload(body);
  return denial && new TicketDenyError(403, denial.denyReason, denial.msg, denial.snapshot);
}

describe('a denied request', () => {
  it.each([
    ['the reason when the text is blank', { code: 1, msg: '  ', data: { denyReason: 'TIER_EXPIRED' } }, '方案已到期，請續訂後再試'],
    ['the text when there is no reason', { code: 1, msg: ' 請稍候 ' }, '請稍候'],
    ['the top level when data is a list', { denyReason: 'QUOTA_EXCEEDED', data: [] }, '流量配額已用完'],
    ['a general text for an unknown reason', { data: { denyReason: 'toString' } }, '連線被拒，請聯絡客服'],
  ])('tells the member from %s', (_, body, message) => expect(denialOf(body)?.message).toBe(message));

  it('keeps only the fields of the right type', () => {
    const data = { tierId: '3', tierLevel: null, nodeId: 5, canAccessVless: 1, errorCode: 'X', more: true };
    expect(denialOf({ data })?.aclSnapshot).toEqual({ tierLevel: null, nodeId: 5, errorCode: 'X' });
  });

  it.each([['a text'], [null], [{ code: 1, msg: '', data: { tierId: '3' } }]])('is not read from %p', (body) =>
    expect(denialOf(body)).toBeNull(),
  );
});

it.each([
  [{ message: '', errorCode: 'QUOTA_EXCEEDED' }, ''],
  [{ errorCode: 'QUOTA_EXCEEDED' }, '請續費或輸入兌換碼獲得高速連線'],
  [{}, '連線已被伺服器終止'],
])('tells why the server disconnected: %p', (order, text) => {
  expect(heartbeatDisconnectDisplayText(order, 'heartbeat')).toBe(text);
});
