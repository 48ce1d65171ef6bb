/*
 * Plays the search for nodes against a local service, from the kept policies through DNS and
 * signature to the manifest. The setup joins a member and stores the service's policies; a case
 * then changes the published record, a resolver or the native part and calls resolve, which gives
 * the rows or null. Failed probes do not reject, so their causes are read from the log. The last
 * groups test the policy store and the record parser directly.
 */
import { isSignatureValid } from '@/platform/simulated/signature';
import { DEVELOPMENT_ORIGINS, DEVELOPMENT_ROUTES } from '@/settings/development';
import { joinAsMember } from '@/tests/fixtures/signed-in-member';
import { setHttpFetch } from '@/tests/platform/http';
import { failing, stored } from '@/tests/platform/key-value';
import { native } from '@/tests/platform/native-modules';
import type { LocalService } from '@/tools/service';
import { fetchFrom } from '@/tools/service/client';
import { asRecord } from '@/utils/common/check';
import { base64Encode, utf8Encode } from '@/utils/common/codec';
import { tokenManager } from '@/utils/credentials/token-manager';
import { logApp } from '@/utils/logger';
import { cacheDnsTxtDiscoveryPolicies, resolveSignedTxtBootstrap } from '.';
import { readCachedDiscoveryPolicies } from './policies';
import { checkTxtPayload, parseTxtPayload } from './record';

jest.mock('@/utils/logger', () => ({ ...jest.requireActual('@/utils/logger'), logApp: jest.fn() }));

const SCOPE = 'veltrane:7001';
const MANIFEST = 'https://manifest.veltrane.test/nodes.json';
const MANIFEST_ROUTE = DEVELOPMENT_ROUTES.j;
/**
 * Takes err from the third argument of each log call. The empty array vanishes in flatMap, so a
 * hash mismatch, logged without err, adds nothing.
 */
const errors = () => jest.mocked(logApp).mock.calls.flatMap(([, , data]) => asRecord(data)?.['err'] ?? []);
/**
 * The case tables call this when the file loads, not when a case runs, so their times need slack:
 * 290 against a limit of 300 leaves ten seconds.
 */
const seconds = () => Math.floor(Date.now() / 1000);

let service: LocalService;
let token: string;

const resolve = () => resolveSignedTxtBootstrap(SCOPE, token);

beforeEach(async () => {
  jest.spyOn(console, 'log').mockImplementation();
  jest.mocked(logApp).mockClear();
  stored.clear();
  failing.clear();
  service = await joinAsMember();
  token = (await tokenManager.getMemberToken())!;
  const verify = async (...texts: [string, string, string]) => isSignatureValid(...texts);
  native.box = { rc: native.box?.rc, verifyDnsTxtSignature: verify };
  await cacheDnsTxtDiscoveryPolicies(service.state.discovery.rows(), SCOPE);
});
afterEach(() => service.close());

describe('finds the nodes', () => {
  // The clock may be off by 300 seconds, so iat 290 ahead and exp 290 past both pass. A null
  // manifestUrl and one on the backend's own origin reach the same route with the token.
  it.each([
    ['at a manifest host, which never sees the token', { manifestUrl: MANIFEST }, MANIFEST, false],
    ['at the backend', { manifestUrl: DEVELOPMENT_ORIGINS[0] + MANIFEST_ROUTE }, MANIFEST_ROUTE, true],
    ['where the backend always has them', { manifestUrl: null }, MANIFEST_ROUTE, true],
    ['by the second key', { signedWith: 'signing-2' }, MANIFEST, false],
    ['with a clock that is a little off', { members: { exp: seconds() - 290, iat: seconds() + 290 } }, MANIFEST, false],
  ] as const)('%s', async (_, change, where, withToken) => {
    Object.assign(service.state.discovery.record, change);
    expect(await resolve()).toEqual(service.state.discovery.rows());
    const [request] = service.requests(where);
    expect(request?.header('authorization')).toBe(withToken ? `Bearer ${token}` : null);
  });

  it('again with the same record, but never with an older one', async () => {
    expect(await resolve()).toHaveLength(service.state.nodes.list.length);
    expect(await resolve()).toHaveLength(service.state.nodes.list.length);
    // Only a lower number is refused: with n stored, n passes again, but n - 1 does not.
    service.state.discovery.record.seq -= 1;
    expect(await resolve()).toBeNull();
  });

  it.each([
    ['is blocked', { transport: 'dns' }],
    ['is a portal page', { body: '<html>' }],
  ] as const)('at the next resolver when one %s', async (_, fault) => {
    service.faults.set('/dns-query', { ...fault, times: 1 });
    expect(await resolve()).not.toBeNull();
    expect(errors()).toHaveLength(1);
  });
});

describe('refuses a record', () => {
  // The times lie past the 300 seconds allowed: iat 400 ahead, exp 310 back. The false
  // payload_hash has the right form, so catching it is left to the comparison with the fetched
  // manifest.
  it.each<[string, object]>([
    ['with a changed byte', { changedByte: true }],
    ['signed with a strange key', { signedWith: 'stranger' }],
    ['of another brand', { members: { brand: 'other' } }],
    ['of another environment', { members: { env: 'prod' } }],
    ['of another key id', { members: { kid: 'dev-2' } }],
    ['from the future', { members: { iat: seconds() + 400 } }],
    ['that has expired', { members: { exp: seconds() - 310 } }],
    ['without a number', { members: { seq: '9' } }],
    ['whose manifest is elsewhere', { manifestUrl: 'https://elsewhere.test/nodes.json' }],
    ['whose manifest says something else', { members: { payload_hash: `sha256:${'0'.repeat(64)}` } }],
  ])('%s', async (_, change) => {
    Object.assign(service.state.discovery.record, change);
    // The native part agrees to everything here, so the refusal must come from the checks in
    // script.
    native.box = { rc: native.box?.rc, verifyDnsTxtSignature: async () => true };
    expect(await resolve()).toBeNull();
    // The number is stored only after the manifest's hash has been compared. A high number left by
    // a refused record would shut out the good ones after it.
    expect([...stored.keys()].some((key) => key.includes('seq'))).toBe(false);
  });

  it('that the native part does not confirm', async () => {
    for (const verifyDnsTxtSignature of [undefined, async () => false, () => Promise.reject(new Error('broken'))]) {
      native.box = { rc: native.box?.rc, verifyDnsTxtSignature };
      expect(await resolve()).toBeNull();
    }
  });

  it('whose number cannot be kept, as an older one could follow it', async () => {
    // The policies are stored already, so this hits the writes of the search. The one for the
    // selector may fail; the one for the number rejects and ends the probe.
    failing.add('set');
    expect(await resolve()).toBeNull();
  });

  it('that names a manifest without its hash', () => {
    const record = { v: 1, brand: 'veltrane', env: 'production', aud: 'node-discovery', kid: 'k', seq: 1 };
    const timely = { ...record, iat: seconds(), exp: seconds() };
    expect(checkTxtPayload(timely, 'k', 0)).not.toBeNull();
    expect(checkTxtPayload({ ...timely, manifest_url: MANIFEST }, 'k', 0)).toBeNull();
  });

  it.each([
    ['on a phone that refuses redirects when told to', {}, 0],
    ['on one that follows them all the same', { redirect: 'follow' }, 2],
  ] as const)('whose manifest has moved, %s', async (_, habit, followed) => {
    const fetch = fetchFrom(service);
    setHttpFetch((url, init) => fetch(url, { ...init, ...habit }));
    // The new name stays on an allowed host, so a followed redirect is refused by the comparison
    // of addresses. Both probes fail, hence two errors, and two requests at the target when
    // redirects are followed.
    const moved = MANIFEST.replace('nodes', 'moved');
    service.state.discovery.record.manifestUrl = moved;
    service.faults.set(moved, { redirectTo: MANIFEST });
    expect(await resolve()).toBeNull();
    expect(errors()).toEqual(Array(2).fill(expect.stringContaining('redirect')));
    expect(service.requests(MANIFEST)).toHaveLength(followed);
  });
});

describe('discovery policies', () => {
  const dohEndpoints = ['https://dns.google/resolve'];
  // Survives JSON, but String() and Number() throw on it, since neither member is a function.
  const hostile = { toString: 1, valueOf: 1 };
  const policy = { enabled: true, names: [' a ', '', 'b'], dohEndpoints, expectedKid: 'k' };
  const node = (changes: object) => ({ config: JSON.stringify({ dnsTxtDiscovery: { ...policy, ...changes } }) });

  // Ages are held between 60 and 3600, so 10 becomes 60 and 99,999 becomes 3600. Null means that
  // the policy is dropped.
  it.each([
    [{}, 900],
    [{ maxAgeSec: 10 }, 60],
    [{ maxAgeSec: 99_999 }, 3600],
    [{ maxAgeSec: 'soon' }, null],
    [{ maxAgeSec: hostile }, null],
    [{ names: [hostile, 'a', [hostile], 'b'], dohEndpoints: [hostile, ...dohEndpoints] }, 900],
    [{ enabled: 1 }, null],
    [{ expectedKid: ' ' }, null],
    [{ names: [] }, null],
    [{ dohEndpoints: ['https://resolver.test/dns-query', 'http://dns.google/resolve'] }, null],
  ])('with %j last %j seconds', async (changes, maxAgeSec) => {
    await cacheDnsTxtDiscoveryPolicies([node(changes), { config: 'broken' }, node(changes)], SCOPE);
    const expected = { names: ['a', 'b'], dohEndpoints, expectedKid: 'k', maxAgeSec };
    expect(await readCachedDiscoveryPolicies(SCOPE)).toEqual(maxAgeSec === null ? [] : [expected]);
    expect(await readCachedDiscoveryPolicies('veltrane:8')).toEqual([]);
    // Goes half a second past the end: for 900 seconds the age is at least 900,500 ms, above the
    // 900,000 allowed.
    const now = jest.spyOn(Date, 'now').mockReturnValue(Date.now() + (maxAgeSec ?? 0) * 1000 + 500);
    expect(await readCachedDiscoveryPolicies(SCOPE)).toEqual([]);
    now.mockRestore();
  });
});

// A blank inside or a bracket is no Base64, so the text is refused. The last one has 4096 + 8 =
// 4104 bytes, over the JSON limit of 4096 but within the 8192 for the text.
test.each([
  ['{"v":1}', { v: 1 }],
  [` tavmo1= ${base64Encode(utf8Encode('{"v":1}'))}`, { v: 1 }],
  ['eyJ2IjoxfQ', { v: 1 }],
  ['eyJ2 IjoxfQ', null],
  ['v=spf1 -all', null],
  ['[1]', null],
  [`{"v":"${'a'.repeat(4096)}"}`, null],
])('reads the record text %s', (text, payload) => expect(parseTxtPayload(text)).toEqual(payload));
