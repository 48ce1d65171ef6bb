import { HttpFailure, reply, setHttpFetch, type HttpFetch } from '@/tests/platform/http';
import { native } from '@/tests/platform/native-modules';
import { secrets } from '@/tests/platform/secure-store';
import { setApiRouteVpnUp } from '@/utils/backend/fetch';
import * as api from '.';

const ORIGIN = 'https://api.test';
const fetch = jest.fn<ReturnType<HttpFetch>, Parameters<HttpFetch>>();

beforeEach(() => {
  jest.spyOn(console, 'log').mockImplementation();
  native.box = { rc: { u: ORIGIN } };
  secrets.set('device_fingerprint', 'lt:device');
  fetch.mockReset().mockResolvedValue(reply(200, { code: 0, msg: 'ok', data: null }));
  setHttpFetch(fetch);
});

/** The one request that a call sent, in one line. */
async function sentBy(call: Promise<api.MemberApiResult>): Promise<string> {
  expect(await call).toMatchObject({ ok: true });
  expect(fetch).toHaveBeenCalledTimes(1);
  const [url, { method, headers, body = '' }] = fetch.mock.calls[0]!;
  expect(headers).toMatchObject({ 'Content-Type': 'application/json', 'X-Brand': 'veltrane' });
  const { Authorization: auth = '', 'X-Member-Ticket-Version': version } = headers;
  return [method, url.replace(ORIGIN, ''), auth, version && `v${version}`, body].filter(Boolean).join(' ');
}

const tornBody = { arrayBuffer: () => Promise.reject(new Error('connection reset')) };
const draft = { productId: 'P', planVersion: 4, priceSnapshotId: 'S', paymentMethod: 'M', locale: 'zh-CN' };
const end = { deviceId: 'D', nodeId: 7, platform: 'Android' };
const member = '"username":"u","email":"a@b.c","verificationCode":"1","password":" p "';
const disconnect = '"deviceId":"D","nodeId":7,"platform":"Android"';
const plan = '"planVersion":4,"priceSnapshotId":"S","paymentMethod":"M"';
const locale = '"locale":"zh-CN"';
const reset = '"resetContractVersion":3,"productId":"TRAFFIC_RESET"';
const phone = '"deviceId":"lt:device","platform":"android","appVersion":"1.0.0"';

test.each<[string, () => Promise<api.MemberApiResult>]>([
  [
    'POST /api/v1/auth/member-registration/email-verifications {"email":"a@b.c"}',
    () => api.requestEmailCode(' a@b.c '),
  ],
  [
    `POST /api/v1/auth/member-registration {${member},${phone}}`,
    () => api.registerMember({ username: 'u', email: ' a@b.c ', verificationCode: '1', password: ' p ' }),
  ],
  [
    `POST /api/v1/auth/login {"username":"u","password":"p",${phone}}`,
    () => api.loginMember({ username: 'u', password: 'p' }),
  ],
  ['POST /api/v1/auth/refresh {"refreshToken":"R","deviceId":"D"}', () => api.refreshMember('R', 'D')],
  ['POST /api/v1/auth/logout Bearer T {"deviceId":"D"}', () => api.logoutMember('T', 'D')],
  ['POST /api/v1/auth/logout Bearer T {"deviceId":"D","refreshToken":"R"}', () => api.logoutMember('T', 'D', 'R')],
  ['POST /api/v1/auth/forgot-password {"email":"a@b.c"}', () => api.forgotPassword(' a@b.c ')],
  [
    'POST /api/v1/auth/reset-password {"email":"a@b.c","verificationCode":"1","newPassword":"p"}',
    () => api.resetPassword(' a@b.c ', '1', 'p'),
  ],
  ['GET /api/v1/account/devices Bearer T', () => api.getDevices('T')],
  ['GET /api/v1/account/profile Bearer T', () => api.getAccountProfile('T')],
  ['DELETE /api/v1/account/devices/..%2Fa%3Fb Bearer T', () => api.removeDevice('T', '../a?b')],
  [
    'POST /api/v1/auth/push-tokens Bearer T {"provider":"expo","token":"push","platform":"android"}',
    () => api.registerMemberPushToken('T', 'push', 'android'),
  ],
  ['DELETE /api/v1/auth/push-tokens Bearer T', () => api.removeMemberPushToken('T')],
  ['GET /api/v1/member/ticket-config Bearer T v3', () => api.getMemberTicketConfig('T')],
  ['GET /api/v1/member/nodes Bearer T v2', () => api.getMemberNodes('T', undefined, 2)],
  ['GET /other/nodes Bearer T v3', () => api.getMemberNodes('T', '/other/nodes', 3)],
  [
    'POST /api/connection/ticket Bearer T v2 {"deviceId":"lt:device","nodeId":7,"platform":"Android"}',
    () => api.issueMemberTicket('T', { nodeId: 7, platform: 'Android' }),
  ],
  [
    'POST https://t.test/x Bearer T v3 {"deviceId":"D","nodeId":7,"platform":"Android"}',
    () => api.issueMemberTicket('T', { ...end, version: 3, endpoint: 'https://t.test/x' }),
  ],
  [
    `POST /api/connection/disconnect Bearer T {${disconnect}}`,
    () => api.postMemberDisconnect('T', { ...end, connectionRef: '' }),
  ],
  [
    `POST https://t.test/api/connection/disconnect Bearer T {${disconnect},"connectionRef":"C"}`,
    () => api.postMemberDisconnect('T', { ...end, connectionRef: 'C', base: 'https://t.test' }),
  ],
  ['POST /api/v1/member/redeem Bearer T v2 {"code":"code"}', () => api.redeemMember('T', ' code ')],
  ['GET /api/v1/member/redeem/records Bearer T v2', () => api.getMemberRedeemRecords('T')],
  ['GET /api/v1/subscription/products?locale=a%26b Bearer T', () => api.getSubscriptionProducts('T', 'a&b')],
  [
    `POST /api/v1/payment-orders Bearer T {"productId":"P",${plan},"deviceId":"D","idempotencyKey":"K",${locale}}`,
    () => api.createPaymentOrder('T', draft, 'K', 'D'),
  ],
  [
    `POST /api/v1/payment-orders/preview Bearer T {"productId":"P",${plan},"deviceId":"D","locale":"zh-CN"}`,
    () => api.previewCheckout('T', { ...draft, deviceId: 'D' }),
  ],
  [
    `POST /api/v1/payment-orders/preview Bearer T {${reset},${plan},"deviceId":"D","locale":"zh-CN"}`,
    () => api.previewCheckout('T', { ...draft, productId: 'TRAFFIC_RESET', deviceId: 'D' }),
  ],
  [
    'POST /api/v1/payment-orders Bearer T {"checkoutId":"C","deviceId":"D","idempotencyKey":"K"}',
    () => api.createCheckoutOrder('T', { checkoutId: 'C', deviceId: 'D', idempotencyKey: 'K' }),
  ],
  ['GET /api/v1/payment-orders/a%2Fb Bearer T', () => api.getPaymentOrder('T', 'a/b')],
  ['GET /api/v1/payment-orders/by-attempt/a%2Fb Bearer T', () => api.getPaymentAttempt('T', 'a/b')],
  ['GET /api/v1/payment-orders?limit=20 Bearer T', () => api.listPaymentOrders('T')],
  ['GET /api/v1/payment-orders?limit=20&cursor=a%3Db Bearer T', () => api.listPaymentOrders('T', 'a=b')],
  ['GET /api/v1/member/payment-config Bearer T', () => api.getPaymentConfig('T')],
  ['GET /api/v1/me/subscription Bearer T', () => api.getMySubscription('T')],
  ['GET /api/v1/me/subscription/history?limit=20&cursor=c Bearer T', () => api.getSubscriptionHistory('T', 'c')],
  ['GET /api/v1/me/subscription/usage Bearer T', () => api.getMyUsage('T')],
])('sends %s', async (expected, call) => {
  expect(await sentBy(call())).toBe(expected);
});

test.each(['', '.', '..'])('sends nothing for the id %j, which would name another path', async (id) => {
  expect(await api.removeDevice('T', id)).toMatchObject({ ok: false, errorCode: 'MEMBER_AUTH_INVALID_INPUT' });
  expect(fetch).not.toHaveBeenCalled();
});

test.each([
  ['an HTML page', reply(502, '<html>'), { ok: false, httpStatus: 502, errorCode: null, code: null }],
  ['a refusal without a word', reply(200, { code: 1, msg: 'no' }), { ok: false, errorCode: 'HTTP_200', msg: 'no' }],
  ['a refusal with one', reply(200, { code: 1, data: { errorCode: 'LOGIN_INVALID' } }), { errorCode: 'LOGIN_INVALID' }],
  ['a good envelope under a bad status', reply(500, { code: 0 }), { ok: false, httpStatus: 500, errorCode: null }],
  ['a body that breaks off', { ...reply(401), ...tornBody }, { ok: false, httpStatus: 401, errorCode: null, code: null }],
  ['a wish for a pause', reply(429, { code: 429 }, { 'retry-after': '120' }), { retryAfterSec: 120 }],
])('reads %s', async (_, answer, expected) => {
  fetch.mockResolvedValue(answer);
  expect(await api.loginMember({ username: 'u', password: 'p' })).toMatchObject(expected);
});

test.each([
  ['timeout', 'TIMEOUT', true, true],
  ['reset', 'NETWORK_ERROR', false, true],
  ['refused', 'NETWORK_ERROR', false, false],
] as const)('turns the failure "%s" into a result', async (kind, errorCode, mayHaveReachedServer, isAnswerLost) => {
  fetch.mockRejectedValue(new HttpFailure(kind, 'no reply'));
  const result = await api.requestEmailCode('a@b.c');
  expect(result).toMatchObject({ ok: false, httpStatus: 0, errorCode });
  expect(api.mayHaveReachedServer(result)).toBe(mayHaveReachedServer);
  expect(api.isAnswerLost(result)).toBe(isAnswerLost);
});

test.each<[string, () => Promise<api.MemberApiResult>, boolean]>([
  ['the ticket configuration', () => api.getMemberTicketConfig('T'), true],
  ['the nodes', () => api.getMemberNodes('T', null, 3), true],
  ['a ticket', () => api.issueMemberTicket('T', end), true],
  ['an order', () => api.createPaymentOrder('T', draft, 'K', 'D'), false],
])('through a tunnel, asks again only for what the tunnel lives on: %s', async (_, call, ok) => {
  setApiRouteVpnUp(true);
  fetch.mockRejectedValueOnce(new HttpFailure('dns', 'no reply'));
  expect(await call()).toMatchObject({ ok });
});

test("ends with the caller's signal", async () => {
  const untilAborted = (signal?: AbortSignal) =>
    new Promise<never>((_, reject) => signal?.addEventListener('abort', () => reject(new Error('Canceled'))));
  fetch.mockImplementation((_, { signal }) => untilAborted(signal));
  const controller = new AbortController();
  const result = api.postMemberDisconnect('T', { ...end, signal: controller.signal });
  controller.abort();
  expect(await result).toMatchObject({ ok: false, errorCode: 'TIMEOUT' });
});

test.each([
  ['120', 120],
  [' ', null],
  ['1.5', null],
  ['next week 2030', null],
  ['Fri, 02 Jan 2026 03:05:36 GMT', 91],
  ['Fri, 02 Jan 2026 03:04:00 GMT', 0],
])('reads the retry-after header %j', (value, seconds) => {
  expect(api.parseRetryAfter(value, Date.UTC(2026, 0, 2, 3, 4, 5, 800))).toBe(seconds);
});

test.each([
  [{ connectTicketVersion: '3' }, { ok: false, errorCode: 'MEMBER_TICKET_VERSION_MISSING' }, 3],
  [{ connectTicketVersion: 4 }, { ok: false, errorCode: 'MEMBER_TICKET_VERSION_UNSUPPORTED' }, 3],
  [{ connectTicketVersion: 2 }, { ok: true, version: 2 }, 2],
])('negotiates the ticket version of %j', (config, choice, nodesVersion) => {
  expect(api.negotiateMemberTicketVersion(config)).toEqual(choice);
  expect(api.resolveMemberNodesVersion(config)).toBe(nodesVersion);
});

test.each([
  [2, {}, true],
  [2, { connectTicketVersion: 3 }, false],
  [3, {}, false],
  [3, { profiles: [] }, false],
  [3, { profiles: [{}] }, true],
  [3, { connectTicketVersion: 2, profiles: [{}] }, false],
  [3, { connectTicketVersion: 3 }, true],
])('of version %i, the ticket %j fits: %s', (requested, ticket, fits) => {
  expect(api.assertMemberTicketVersion(requested, ticket)).toBe(fits ? null : 'MEMBER_TICKET_VERSION_MISMATCH');
});

test('explains a failure by its code, then by its status', () => {
  const message = api.memberErrorMessage;
  expect([message('LOGIN_INVALID', 500), message('constructor', 429), message(null, 500)]).toEqual([
    '账号或密码错误，请重新输入',
    '操作过于频繁，请稍后再试',
    '操作失败，请稍后再试',
  ]);
});
