/*
 * Drives a freshly started local service through the app's own HTTP core and checks status codes,
 * error codes and the state left behind. Requests go through `ask`, mostly by way of `call`, which
 * adds the common headers and unwraps the `data` field. Tests reach into `service.state` for what
 * a client could not see or do, such as reading a mailed code or expiring tokens, and use
 * `service.faults` to make chosen requests fail. Within a test the steps build on each other, so
 * their order matters.
 */
import { createPublicKey, randomUUID, verify } from 'node:crypto';
import { gzipSync } from 'node:zlib';
import { createHttp, type HttpRequest } from '@/platform/http-core';
import { DEVELOPMENT_DISCOVERY_KEYS, DEVELOPMENT_ORIGINS, DEVELOPMENT_ROUTES } from '@/settings/development';
import { asRecord, asText, type JsonRecord } from '@/utils/common/check';
import { fetchFrom } from './client';
import { SEEDED_MEMBER, startService, type LocalService } from './index';
import { NODES_ROUTE } from './nodes';
import { TICKET_ROUTE } from './tickets';

const MINUTE = 60_000;
const EMAIL = 'new@veltrane.test';
const [BACKEND, OTHER_BACKEND] = DEVELOPMENT_ORIGINS;
const COMMON_HEADERS = {
  'x-brand': 'veltrane',
  'x-app-version': '1.0.0',
  'x-platform': 'android',
  'content-type': 'application/json',
};

let service: LocalService;

// A new service for each test keeps accounts, faults and shifted time from leaking into the next
// one.
beforeEach(async () => {
  service = await startService();
});
afterEach(() => service.close());

/**
 * A failed connection surfaces here as the rejection that the app would see, with its `kind`.
 */
const ask = (address: string, request?: HttpRequest) => createHttp(fetchFrom(service)).request(address, request);

const speaking = (version: number) => ({ 'x-member-ticket-version': String(version) });

interface Call {
  token?: string | null;
  headers?: Record<string, string>;
  body?: object | string;
}

/**
 * `data` and `list` are two views of the same field. `list` is an unchecked cast, so use it only
 * for routes that answer with an array.
 */
async function call(route: string, { token, headers, body }: Call = {}) {
  const [method = '', path = ''] = route.split(' ');
  // A body given as a string goes out untouched, which lets a test send text that is not JSON.
  const reply = await ask(BACKEND + path, {
    method,
    headers: { ...COMMON_HEADERS, ...headers, ...(token && { authorization: `Bearer ${token}` }) },
    ...(body && { body: typeof body === 'string' ? body : JSON.stringify(body) }),
  });
  const { data } = (await reply.json()) as { data: unknown };
  return { status: reply.status, data: asRecord(data) ?? {}, list: data as JsonRecord[] };
}

/**
 * Does not throw when the sign-in is refused: `refused` then holds the error code, and it is
 * undefined on success.
 */
async function signIn(deviceId = 'lt:phone', password: string = SEEDED_MEMBER.password) {
  const { username } = SEEDED_MEMBER;
  const body = { username, password, deviceId, platform: 'android' };
  const { data } = await call('POST /api/v1/auth/login', { body });
  return { deviceId, token: asText(data['token']), refreshToken: data['refreshToken'], refused: data['errorCode'] };
}

test('a member registers with a mailed code that is checked, expires and cannot be had twice at once', async () => {
  const askCode = () => call('POST /api/v1/auth/member-registration/email-verifications', { body: { email: EMAIL } });
  const device = { deviceId: 'lt:new', platform: 'android' };
  const register = (verificationCode: string | null) =>
    call('POST /api/v1/auth/member-registration', {
      body: { username: 'newbie1', email: EMAIL, verificationCode, password: 'secret123', ...device },
    });
  const invalid = { data: { errorCode: 'MEMBER_EMAIL_VERIFICATION_INVALID' } };

  expect((await askCode()).status).toBe(200);
  // The second request comes while the first code is still fresh, hence 429.
  expect((await askCode()).status).toBe(429);
  expect(await register('wrong')).toMatchObject(invalid);
  // Past the life of the code, so the right code now fails in the same way as a wrong one.
  service.passTime(11 * MINUTE);
  expect(await register(service.state.mailbox.codeFor(EMAIL))).toMatchObject(invalid);
  // The time passed also lifts the 429. Were this request still turned away, the registration
  // below would have no valid code.
  await askCode();
  const { data } = await register(service.state.mailbox.codeFor(EMAIL));
  const profile = await call('GET /api/v1/account/profile', { token: asText(data['token']) });
  expect(profile.data).toMatchObject({ username: 'newbie1', email: EMAIL });
  expect((await askCode()).data).toEqual({ errorCode: 'MEMBER_EMAIL_ALREADY_REGISTERED' });
});

test('access tokens expire, refresh tokens rotate, and a removed device is told so', async () => {
  const { token, refreshToken, deviceId } = await signIn();
  // Ends the access token without moving the clock; the refresh token from the same sign-in must
  // still work below.
  service.state.devices.expireAccessTokens();
  expect(await call('GET /api/v1/account/devices', { token })).toMatchObject({
    status: 401,
    data: { errorCode: 'TOKEN_INVALID' },
  });
  // Sends the same refresh token at each call, so the first call uses it up and the second one is
  // a replay.
  const renew = () => call('POST /api/v1/auth/refresh', { body: { refreshToken, deviceId } });
  const renewed = asText((await renew()).data['token']);
  expect((await renew()).status).toBe(401);

  const { token: other } = await signIn('lt:tablet');
  // The phone and the tablet still hold their places, so one more device goes over the limit.
  expect((await signIn('lt:fourth')).refused).toBe('DEVICE_LIMIT_REACHED');
  const { list } = await call('GET /api/v1/account/devices', { token: other });
  expect(list.filter((one) => one['currentDevice'])).toMatchObject([{ deviceId: 'lt:tablet' }]);
  const phone = list.find((one) => one['deviceId'] === deviceId);
  // Removal goes by the authorization id from the list, not by the device id, and is asked for by
  // the tablet.
  await call(`DELETE /api/v1/account/devices/${String(phone?.['authorizationId'])}`, { token: other });
  // Uses the renewed token because the first one has expired: that would give `TOKEN_INVALID` and
  // hide the answer under test.
  const refused = await call('GET /api/v1/account/profile', { token: renewed });
  expect(refused.data).toEqual({ errorCode: 'DEVICE_SESSION_REVOKED' });
});

test('a request is refused for any one thing that the app must get right', async () => {
  const { token, deviceId } = await signIn();
  const push = { provider: 'expo', token: 'push', platform: 'android' };
  const event = { clientEventId: randomUUID(), eventType: 'connect_success', platform: 'android' };
  // Each entry holds a route, a request that is accepted, and changes that each spoil it. The
  // event mistakes sit second in a batch behind a good event, so they also show that one bad event
  // refuses all. Logout has to stay last, since its accepted request ends the session whose token
  // all entries share.
  const cases: [route: string, right: Call & { body: object }, mistakes: Call[]][] = [
    [
      'POST /api/v1/auth/push-tokens',
      { body: push },
      [
        ...Object.keys(COMMON_HEADERS).map((name) => ({ headers: { [name]: '' } })),
        { headers: { 'x-app-env': 'prod' } },
        { body: { ...push, platform: 'Android' } },
      ],
    ],
    [
      `POST ${DEVELOPMENT_ROUTES.o}`,
      { body: event },
      [{ clientEventId: '1' }, { eventType: 'other' }, { platform: 'Android' }, { nodeId: '1' }].map((mistake) => ({
        body: { events: [event, { ...event, ...mistake }] },
      })),
    ],
    [
      'POST /api/v1/member/redeem',
      { body: { code: 'FREE5GB' }, headers: { 'x-member-ticket-version': '2' } },
      [{ headers: {} }],
    ],
    ['POST /api/v1/auth/logout', { body: { deviceId } }, [{ body: { deviceId: 'lt:other' } }]],
  ];
  for (const [route, right, mistakes] of cases) {
    for (const mistake of mistakes) {
      // The spread is shallow: a mistake that has `headers` or `body` replaces that whole part, so
      // `headers: {}` drops the ticket version. Pairing the status with the mistake makes a
      // failure show which case it was.
      expect([mistake, (await call(route, { token, ...right, ...mistake })).status]).toEqual([mistake, 422]);
    }
    // The accepted request follows its mistakes and shows that the change alone caused each 422.
    expect([route, (await call(route, { token, ...right })).status]).toEqual([route, 200]);
  }
});

test('a forgotten password is replaced with a code, which ends the old sessions', async () => {
  const { token } = await signIn();
  const { email } = SEEDED_MEMBER;
  await call('POST /api/v1/auth/forgot-password', { body: { email } });
  const reset = (verificationCode: string | null) =>
    call('POST /api/v1/auth/reset-password', { body: { email, verificationCode, newPassword: 'another99' } });

  // A wrong code must leave the mailed one usable, as the next step relies on it.
  expect((await reset('000')).data).toEqual({ errorCode: 'RESET_CODE_INVALID' });
  expect((await reset(service.state.mailbox.codeFor(email, 'reset-password'))).status).toBe(200);
  // The token was not expired by hand or by time, so the 401 comes from the reset.
  expect((await call('GET /api/v1/account/profile', { token })).status).toBe(401);
  // The old password has to fail and the new one has to work; either check alone would miss half
  // of the replacement.
  expect((await signIn()).refused).toBe('LOGIN_INVALID');
  expect((await signIn('lt:phone', 'another99')).refused).toBeUndefined();
});

test('tickets come in the version set, are counted, and stand for open connections', async () => {
  const { token, deviceId } = await signIn();
  const { config } = service.state.tickets;
  // This route takes `Android` with a capital, while the push and event bodies above are refused
  // for it.
  const body = { deviceId, nodeId: 103, platform: 'Android' };
  // The version is read at each call, so the header follows a change of `config` made between
  // calls.
  const issue = () => call(TICKET_ROUTE, { token, body, headers: speaking(config.connectTicketVersion) });

  expect((await issue()).data).toMatchObject({ connectTicketVersion: 3, nodeConfigJson: { nodeId: 103 } });
  config.connectTicketVersion = 2;
  expect((await issue()).data).toMatchObject({ connectTicketVersion: 2, profile: { server: '203.0.113.13' } });
  // Two tickets for the same device and node stand for one connection, not two.
  expect(service.state.tickets.connections()).toHaveLength(1);

  // Counting starts at 2 because two tickets are already out. From 2 to 29 makes 28 more, 30 in
  // all, so the 31st is the one refused.
  for (let count = 2; count < 30; count += 1) await issue();
  expect((await issue()).data).toMatchObject({ reason: 'rate_limited', retryAfterSeconds: 60 });
  await call('POST /api/connection/disconnect', { token, body });
  expect(service.state.tickets.connections()).toHaveLength(0);
});

describe('the shop', () => {
  const CREATE = 'POST /api/v1/payment-orders';
  const KEY = 'the-key-of-an-attempt';

  async function enterStore() {
    const { token, deviceId } = await signIn();
    const { data } = await call('GET /api/v1/subscription/products?locale=zh-CN', { token });
    // Picks the first and the fourth product by position, so this depends on the order of the
    // catalogue.
    const [plan, , , reset] = data['items'] as JsonRecord[];
    const common = { paymentMethod: 'WECHAT', locale: 'zh-CN', deviceId, idempotencyKey: KEY };
    // `body` is spread last, so a test can override any common field. Unless it does, every
    // request carries the same idempotency key.
    const post = async (route: string, body: object) => (await call(route, { token, body: { ...common, ...body } })).data;
    return {
      token,
      order: (changes: object = {}) => post(CREATE, { ...plan, ...changes }),
      orderReset: (changes: object = {}) => post(CREATE, { ...reset, ...changes }),
      preview: (changes: object = {}) => post(`${CREATE}/preview`, { ...reset, resetContractVersion: 3, ...changes }),
    };
  }

  test('makes one order a key, also behind a lost reply, and its payment page changes the plan once', async () => {
    const { token, order } = await enterStore();
    // With `after`, the fault strikes once the order has been made, so the client sees a failure
    // although the order exists.
    service.faults.set(CREATE, { after: true, transport: 'drop', times: 1 });
    await expect(order()).rejects.toThrow();
    expect(service.state.shop.orders()).toHaveLength(1);
    // The same key finds the order from the lost reply instead of making a second one.
    const { orderId, cashierUrl } = await order();
    // The key is tied to what was first asked; another payment method under it is a conflict.
    expect(await order({ paymentMethod: 'ALIPAYH5' })).toEqual({ errorCode: 'IDEMPOTENCY_CONFLICT' });

    // Neither the second `pay` nor the late `fail` may undo or repeat the first payment. The
    // version of 2 below would show a second change.
    for (const button of ['pay', 'pay', 'fail']) await ask(`${asText(cashierUrl)}/${button}`, { method: 'POST' });
    // Looks the order up by key, as an app could that never received the order id.
    const paid = await call(`GET /api/v1/payment-orders/by-attempt/${KEY}`, { token });
    const subscription = await call('GET /api/v1/me/subscription', { token });
    expect(paid.data).toMatchObject({ orderId, entitlementStatus: 'APPLIED', appliedSubscriptionVersion: 2 });
    expect(subscription.data['subscriptionVersion']).toBe(2);
  });

  test('sells a reset only through a preview, one at a time, and only while the quota is used up', async () => {
    const { orderReset, preview } = await enterStore();
    const { shop, memberships, accounts } = service.state;
    // The quota is still unspent here, so the same preview that works further down is refused.
    expect(await preview()).toEqual({ errorCode: 'QUOTA_NOT_EXHAUSTED' });
    memberships.useUpQuota(accounts.named('member'));
    expect(await orderReset()).toEqual({ errorCode: 'CHECKOUT_REQUIRED' });
    // Overrides the version 3 that `preview` sends by default.
    expect(await preview({ resetContractVersion: 2 })).toEqual({ errorCode: 'RESET_CONTRACT_UPGRADE_REQUIRED' });

    // Both previews are taken before either is submitted, so the second one can meet the state
    // that the first order creates.
    const [first, second] = [await preview(), await preview()];
    // A new key for each submit makes the checkout id the only thing that repeats, so the refusal
    // below cannot come from the key.
    const submit = ({ checkoutId }: JsonRecord) => orderReset({ checkoutId, idempotencyKey: randomUUID() });
    const orderId = Number((await submit(first))['orderId']);
    expect(await submit(first)).toEqual({ errorCode: 'CHECKOUT_ALREADY_SUBMITTED', orderId });
    // Paid but not yet applied: the first order still blocks another reset.
    shop.move(orderId, 'paid');
    expect(await submit(second)).toEqual({ errorCode: 'QUOTA_RESET_PAYMENT_PENDING', orderId });
    // Once it is applied, the quota that the second preview was made for no longer stands, so that
    // preview is void.
    shop.move(orderId, 'applied');
    expect(await submit(second)).toEqual({ errorCode: 'QUOTA_GENERATION_CHANGED' });
  });
});

test('log reports are unpacked and kept; what does not unpack is refused', async () => {
  const report = { trigger: 'manual', logs: [{ source: 'app', content: '日志' }] };
  // No token is passed, since log reports are taken from callers who are not signed in.
  const send = (body: string) =>
    call(`POST ${DEVELOPMENT_ROUTES.n}`, { headers: { 'x-body-transfer': 'base64' }, body });

  expect((await send(gzipSync(JSON.stringify(report)).toString('base64'))).data).toEqual({ id: 1, stored: 1 });
  // The text decodes as base64 but is not gzip, so the unpacking throws and the report is refused.
  expect((await send('nonsense')).status).toBe(422);
  // The array match also checks the length, so the refused report must not have been stored.
  expect(service.state.reports.logReports).toMatchObject([{ report, compressed: true }]);
});

test('faults strike the requests that they are set for, as often as told', async () => {
  const { token } = await signIn();
  const nodes = async () => (await call(NODES_ROUTE, { token, headers: speaking(3) })).status;
  // `times: 1` lets the fault strike once; the second call then gets the normal reply.
  service.faults.set(NODES_ROUTE, { refuse: 'NO_ENTITLEMENT', times: 1 });
  expect([await nodes(), await nodes()]).toEqual([403, 200]);
  // The refused request is logged as well, so both calls are counted.
  expect(service.requests(NODES_ROUTE)).toHaveLength(2);

  // Faults can be set for an origin or a path as well as for a route. Without `times` they stay in
  // force, which the two `/moved` requests below need.
  service.faults.set(OTHER_BACKEND, { transport: 'refused' });
  service.faults.set('/cut', { transport: 'drop' });
  service.faults.set('/moved', { redirectTo: 'https://elsewhere.example/' });
  await expect(ask(`${OTHER_BACKEND}/any`)).rejects.toMatchObject({ kind: 'refused' });
  await expect(ask(`${BACKEND}/cut`)).rejects.toMatchObject({ kind: 'network' });
  await expect(ask(`${BACKEND}/moved`, { redirect: 'error' })).rejects.toMatchObject({ kind: 'redirect' });
  // Here the redirect is followed, and its target is a host that the service does not play, so the
  // failure is one of name lookup.
  await expect(ask(`${BACKEND}/moved`)).rejects.toMatchObject({ kind: 'dns' });
});

test('only pages on this machine may read replies', async () => {
  // A preflight is answered before the path is looked at, so any address will do.
  const statusFor = async (origin: string) =>
    (await ask(`${BACKEND}/any`, { method: 'OPTIONS', headers: { origin } })).status;
  expect(await statusFor('http://localhost:8081')).toBe(204);
  // This host merely begins with `localhost`, so it guards against a loose prefix match.
  expect(await statusFor('https://localhost.example')).toBe(403);
});

test('the discovery record carries a signature that the browser build can check', async () => {
  async function isSigned(): Promise<boolean> {
    const reply = await ask(`${BACKEND}/dns-query?name=nodes.discovery.veltrane.test&type=TXT`);
    const { Answer } = (await reply.json()) as { Answer: [{ data: string }] };
    // A long TXT value comes as quoted chunks: `"ab" "cd"` becomes `abcd`. The pattern tries `" "`
    // first; otherwise the space between chunks would remain.
    const text = Answer[0].data.replace(/" "|"/g, '').replace('tavmo1=', '');
    const { sig, ...record } = JSON.parse(Buffer.from(text, 'base64').toString()) as Record<string, string>;
    // The signature covers the record without `sig`, with its keys sorted. The array given to
    // `JSON.stringify` sets that order, whatever order the keys arrived in.
    const message = Buffer.from(JSON.stringify(record, Object.keys(record).sort()));
    // A JWK wants the raw public key in base64url, while the settings hold it in hex.
    const x = Buffer.from(DEVELOPMENT_DISCOVERY_KEYS['veltrane:dev-1:signing-1'], 'hex').toString('base64url');
    const key = createPublicKey({ key: { kty: 'OKP', crv: 'Ed25519', x }, format: 'jwk' });
    // Ed25519 does its own hashing, so the algorithm argument has to be null.
    return verify(null, message, key, Buffer.from(sig ?? '', 'base64url'));
  }
  expect(await isSigned()).toBe(true);
  // The same check must now fail, which shows that the first result did not come from a check that
  // accepts everything.
  service.state.discovery.record.changedByte = true;
  expect(await isSigned()).toBe(false);
});
