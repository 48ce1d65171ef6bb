/*
 * Checks the token manager against a fake secure store whose reads, writes and deletes can be made
 * to fail. The cases cover expiry reports, the epochs that keep late refreshes out, sign-ins that
 * overlap a load or a sign-out, and tokens that the store refused. Many of them start operations
 * without awaiting the previous one, because the order in which the calls begin is what decides
 * the outcome.
 */
import { makeJwt } from '@/tests/fixtures/jwt';
import { native } from '@/tests/platform/native-modules';
import { failing, secrets } from '@/tests/platform/secure-store';
import { TokenManager } from '.';

/**
 * An exp of 1 ends one second after the epoch and is long past; without an exp a token never
 * counts as expired.
 */
const expired = makeJwt({ exp: 1 });
const endless = makeJwt({ sub: 'a' });

/**
 * Waits one turn of the event loop, so that work which no caller awaits can finish before the
 * store is looked at.
 */
const settled = () => new Promise((resolve) => setImmediate(resolve));
const epochs = (tokens: TokenManager) => [tokens.getMutationEpoch('legacy'), tokens.getMutationEpoch('member')];

let tokens: TokenManager;

beforeEach(() => {
  secrets.clear();
  failing.clear();
  native.box = null;
  jest.spyOn(console, 'log').mockImplementation();
  jest.spyOn(console, 'error').mockImplementation();
  // A manager of its own for each test, not the shared one, so that epochs start at 0 and no
  // listener is left over.
  tokens = new TokenManager();
});

describe('an expired access token', () => {
  // 'opaque' has no three parts and so no claims. The object with a toString of 0 makes Number()
  // throw, which isExpired also counts as expired.
  it.each([
    ['past its end', expired],
    ['that cannot be read', 'opaque'],
    ['whose end is no value', makeJwt({ exp: { toString: 0 } })],
  ])('%s stays the session and is reported once', async (_, token) => {
    secrets.set('auth_token', token);
    const told = jest.fn();
    tokens.onTokenExpired(told);
    // Both calls share one pending load, which makes the single report; the third call finds the
    // token already noted as reported.
    expect(await Promise.all([tokens.getToken(), tokens.getToken()])).toEqual([token, token]);
    await tokens.getToken();
    expect(told).toHaveBeenCalledTimes(1);
    // Raising either lane's epoch forgets which token was reported, so the same one is reported
    // again.
    tokens.bumpMutationEpoch('member');
    await tokens.getToken();
    expect(told).toHaveBeenCalledTimes(2);
  });

  it('is never one without an end', async () => {
    const told = jest.fn();
    tokens.onTokenExpired(told);
    await tokens.setToken(endless);
    expect(await tokens.getToken()).toBe(endless);
    expect(told).not.toHaveBeenCalled();
  });
});

describe('epochs', () => {
  it('refuse the late write of a refresh, in memory and in the store', async () => {
    const epoch = tokens.getMutationEpoch('legacy');
    // A write with an expected epoch does not raise it. Only the sign-in on the next line does,
    // from 0 to 1, and that makes the epoch held here stale.
    expect(await tokens.setToken('refreshed', { expectedEpoch: epoch })).toBe(true);
    await tokens.setToken('signed-in');
    expect(await tokens.setToken('late', { expectedEpoch: epoch })).toBe(false);
    expect(await tokens.setRefreshToken('late', { expectedEpoch: epoch })).toBe(false);
    // The member lane still stands at 0, so 7 does not match.
    expect(await tokens.setMemberToken('late', { expectedEpoch: 7 })).toBe(false);
    expect(tokens.getTokenSync()).toBe('signed-in');
    expect([...secrets]).toEqual([['auth_token', 'signed-in']]);
  });

  // The pairs are the legacy and the member epoch. clearToken gives [2, 1], since clearing the
  // access and the refresh token each raise the legacy lane once and the member lane is raised to
  // stop its refreshes.
  it.each<[string, (tokens: TokenManager) => Promise<unknown>, number[]]>([
    ['setRefreshToken', (it) => it.setRefreshToken('a'), [0, 0]],
    ['clearRefreshToken', (it) => it.clearRefreshToken(), [1, 0]],
    ['clearToken', (it) => it.clearToken(), [2, 1]],
    ['setMemberToken', (it) => it.setMemberToken('a'), [0, 1]],
    ['clearMemberToken', (it) => it.clearMemberToken(), [1, 2]],
  ])('rise as %s asks, before its first wait', (_, change, expected) => {
    // Not awaited on purpose: a refresh that looks at the epoch right after the call must already
    // see the new value.
    void change(tokens);
    expect(epochs(tokens)).toEqual(expected);
  });
});

it('keeps the tokens of a sign-in that overtakes a load or a sign-out', async () => {
  secrets.set('auth_token', 'old').set('refresh_token', 'old');
  const load = tokens.getToken();
  // The load is still waiting for the store. Once setToken has marked the manager as initialized,
  // load drops the 'old' that it read.
  await tokens.setToken('new');
  expect(await load).toBe('new');

  const signOut = tokens.clearToken();
  // The sign-out has already begun its deletes when the new tokens are written, so they must not
  // remove them.
  await Promise.all([tokens.setToken('newer'), tokens.setRefreshToken('newer'), signOut]);
  expect([...secrets.values()]).toEqual(['newer', 'newer']);

  // Deletes that fail must not cost the new sign-in its tokens either.
  failing.add('delete');
  await Promise.all([tokens.clearToken(), tokens.setToken('newest'), tokens.setRefreshToken('newest')]);
  expect([...secrets.values()]).toEqual(['newest', 'newest']);
});

describe('signing out', () => {
  it('clears both lanes and tells every listener why', async () => {
    await Promise.all([tokens.setToken('a'), tokens.setRefreshToken('b'), tokens.setMemberToken('c')]);
    const told = jest.fn();
    // Registered first, so the second listener is reached only if the exception is caught for each
    // listener separately.
    tokens.onTokenExpired(() => {
      throw new Error('broken listener');
    });
    const remove = tokens.onTokenExpired(told);
    await tokens.clearTokenAndNotify('revoked');
    expect(told.mock.calls).toEqual([['revoked']]);
    expect([secrets.size, tokens.getTokenSync()]).toEqual([0, null]);
    remove();
    tokens.notifyTokenExpired();
    expect(told).toHaveBeenCalledTimes(1);
  });

  it('leaves the member lane alone under a brand without member sign-in', async () => {
    // With member sign-in off for the brand, clearTokenAndNotify skips clearMemberToken. The
    // member epoch still rises through clearToken, but the stored token stays.
    native.box = { rc: { b: 'other' } };
    await tokens.setMemberToken('c');
    await tokens.clearTokenAndNotify();
    expect(await tokens.getMemberToken()).toBe('c');
  });

  it('does not let a token that cannot be deleted return at the next start', async () => {
    await Promise.all([tokens.setToken('a'), tokens.setMemberToken('b')]);
    failing.add('delete');
    await tokens.clearTokenAndNotify();
    // A new manager has nothing cached and has to read, as after a start.
    const restarted = new TokenManager();
    expect([await restarted.getToken(), await restarted.getMemberToken()]).toEqual([null, null]);
  });
});

describe('a store that fails', () => {
  it('cannot tell that there is no token, and is asked again', async () => {
    secrets.set('auth_token', endless);
    failing.add('get');
    // getToken swallows the failure and gives null without marking the manager as initialized, so
    // a later call reads again. The other reads reject, which lets a caller tell a failing store
    // from a missing token.
    expect(await tokens.getToken()).toBeNull();
    for (const read of [tokens.initialize(), tokens.getRefreshToken(), tokens.getMemberToken(), tokens.getMemberRefreshToken()]) {
      await expect(read).rejects.toThrow('get failed');
    }
    failing.clear();
    expect(await tokens.getToken()).toBe(endless);
  });

  const setAll = (token: string) =>
    Promise.all([
      tokens.setToken(token),
      tokens.setRefreshToken(token),
      tokens.setMemberToken(token),
      tokens.setMemberRefreshToken(token),
    ]);
  const getAll = () =>
    Promise.all([tokens.getToken(), tokens.getRefreshToken(), tokens.getMemberToken(), tokens.getMemberRefreshToken()]);

  it.each(['getToken', 'getMemberToken'] as const)(
    'gives no read a token that a renewal has spent, and gets all new ones with the next %s',
    async (read) => {
      await setAll('spent');
      failing.add('set');
      // The result tells only whether the epoch allowed the write, so it is true even though the
      // store refused.
      expect(await setAll('renewed')).not.toContain(false);
      const reads = await Promise.all([getAll(), getAll(), getAll()]);
      // A renewal may have used up the old refresh token, so no read may fall back to 'spent',
      // which the store still holds.
      expect(new Set(reads.flat())).toEqual(new Set(['renewed']));
      failing.clear();
      await tokens[read]();
      // getToken starts storeRefused without awaiting it, so the writes may still be under way
      // when the read returns.
      await settled();
      expect([...secrets.values()]).toEqual(Array(4).fill('renewed'));
    },
  );

  it('gets the token that it refused once it takes another, but none of a session that is over', async () => {
    failing.add('set');
    const refused = tokens.setMemberToken('a');
    failing.clear();
    // The store works again for this second write, which must also bring in the token refused
    // before it.
    await Promise.all([refused, tokens.setMemberRefreshToken('a')]);
    await settled();
    expect([...secrets.values()]).toEqual(['a', 'a']);

    failing.add('set');
    await setAll('b');
    failing.clear();
    // The reads may set off another try at storing 'b' while the sign-out runs. That try must not
    // bring the ended session back.
    await Promise.all([getAll(), tokens.clearTokenAndNotify()]);
    await settled();
    expect([secrets.size, await getAll()]).toEqual([0, [null, null, null, null]]);
  });
});
