/*
 * Holds the devices of all accounts in one array and decides which requests may act for them.
 * Signing in finds or adds a device and gives it a session; the access token names that session,
 * and authenticate follows it back to the device on each call. Handlers wrapped in member run only
 * after that check. Revoking changes a device's status and leaves its session, while ending a
 * session leaves the status, and the two lead to different refusals.
 */
import { randomUUID } from 'node:crypto';
import { BUILT_IN_BRAND_ID } from '@/settings/backend';
import { asText, asTrimmedText } from '@/utils/common/check';
import { refusal, success, type Handler, type Reply, type Routes, type ServiceRequest } from './exchange';
import { bearerOf, createTokenMint } from './tokens';
import { DAY, HOUR, type World } from './world';

const ACCESS_TOKEN_LIFE_MS = HOUR;
/**
 * Counts active devices only, for each account.
 */
const MAX_DEVICES = 3;

export interface Account {
  id: number;
  username: string;
  email: string;
  passwordHash: string;
  tierName: string;
}

/** One device's permission to use an account. */
export interface Device {
  /**
   * Names this one permission, and is what the delete route looks for. The deviceId can't serve
   * for that: a revoked device that signs in again gets a second record with the same deviceId.
   */
  authorizationId: string;
  account: Account;
  /** The fingerprint that the app made for itself. */
  deviceId: string;
  displayName: string;
  platform: string;
  appVersion: string | null;
  lastSeenAt: number;
  status: 'active' | 'revoked';
  /**
   * Null while nobody is signed in on the device; then neither an access token nor a refresh token
   * leads to it.
   */
  session: { id: string; refreshToken: string } | null;
  pushToken: string | null;
}

export type MemberHandler = (request: ServiceRequest, device: Device) => Reply | Promise<Reply>;

type NewDevice = Pick<Device, 'deviceId'> & Partial<Device>;

/**
 * The Swedish locale writes year-month-day and a 24-hour time, as in YYYY-MM-DD HH:mm. Shanghai is
 * eight hours ahead of UTC, so 00:30 UTC shows as 08:30.
 */
const TIME_FORMAT = new Intl.DateTimeFormat('sv-SE', {
  timeZone: 'Asia/Shanghai',
  dateStyle: 'short',
  timeStyle: 'short',
});

/** The devices of all accounts, their sessions, and who may call in their name. */
export function createDevices(world: World) {
  const mint = createTokenMint(world);
  const devices: Device[] = [];
  let lastSerial = 0;
  // The lowest serial still accepted. Serials start at 1, so at 0 no token is turned away.
  let oldestSerial = 0;

  // Compares account objects by identity, so callers must pass the stored account, not a copy.
  const activeOf = (account: Account) => devices.filter((one) => one.account === account && one.status === 'active');

  function add(account: Account, fields: NewDevice): Device {
    // The given fields are spread last and win over the defaults. Neither the device limit nor a
    // repeated deviceId is checked here; signIn does both.
    const device: Device = {
      authorizationId: randomUUID(),
      account,
      displayName: 'Android 装置',
      platform: 'android',
      appVersion: null,
      lastSeenAt: world.now(),
      status: 'active',
      session: null,
      pushToken: null,
      ...fields,
    };
    devices.push(device);
    return device;
  }

  /** New tokens for the device. The refresh token replaces the one before. */
  function issueTokens(device: Device) {
    // A refresh keeps the session id, so access tokens given out earlier go on working until they
    // expire. The refresh token is always new, and the one before then matches no device.
    const session = { id: device.session?.id ?? randomUUID(), refreshToken: randomUUID() };
    device.session = session;
    device.lastSeenAt = world.now();
    // When a token comes back, authenticate looks at the session and serial claims. The tier's
    // expiry is in whole seconds, hence the division of the milliseconds.
    const claims = {
      sub: String(device.account.id),
      userId: device.account.id,
      memberAccountId: device.account.id,
      username: device.account.username,
      brand: BUILT_IN_BRAND_ID,
      canAccessVless: true,
      tier: { id: 2, name: device.account.tierName, level: 2 },
      tierExpiresAt: Math.floor((world.now() + 30 * DAY) / 1000),
      session: session.id,
      serial: ++lastSerial,
    };
    return { token: mint.sign(claims, ACCESS_TOKEN_LIFE_MS), refreshToken: session.refreshToken };
  }

  /** Lets a device into the account, or refuses it because the account is full. */
  function signIn(account: Account, { body }: ServiceRequest): Reply {
    const deviceId = asTrimmedText(body['deviceId']);
    if (!deviceId || body['platform'] !== 'android') return refusal('MEMBER_AUTH_INVALID_INPUT');
    // A device that is already active is used again and takes no second place. With three active
    // devices, each of them can still sign in, but a fourth is refused.
    const known = activeOf(account).find((one) => one.deviceId === deviceId);
    if (!known && activeOf(account).length >= MAX_DEVICES) return refusal('DEVICE_LIMIT_REACHED');
    const device = known ?? add(account, { deviceId });
    device.appVersion = asText(body['appVersion']);
    // Dropping the session makes issueTokens choose a new id, which cuts off the access tokens of
    // the earlier sign-in.
    device.session = null;
    return success(issueTokens(device));
  }

  function authenticate(request: ServiceRequest): { device: Device } | { refused: Reply } {
    const claims = mint.read(bearerOf(request));
    // The test for a session keeps signed-out devices out of the comparison; they have no id to
    // compare.
    const device = devices.find((one) => one.session && one.session.id === claims?.['session']);
    if (!claims || !device) return { refused: refusal('TOKEN_INVALID') };
    // Comes before the serial check, so that a revoked device learns of it even when its token has
    // also been expired by serial.
    if (device.status === 'revoked') return { refused: refusal('DEVICE_SESSION_REVOKED') };
    if (Number(claims['serial']) < oldestSerial) return { refused: refusal('TOKEN_INVALID') };
    // Only a call that passed every check counts as a sign of life.
    device.lastSeenAt = world.now();
    return { device };
  }

  /** A handler for signed-in members only. */
  function member(handle: MemberHandler): Handler {
    return (request) => {
      const caller = authenticate(request);
      return 'refused' in caller ? caller.refused : handle(request, caller.device);
    };
  }

  const routes: Routes = {
    'POST /api/v1/auth/refresh': ({ body }) => {
      // Needs no access token, so an app whose access token has run out can still get a new one.
      // The refresh token must come from the device that it was issued to.
      const device = devices.find((one) => one.session && one.session.refreshToken === body['refreshToken']);
      if (!device || device.deviceId !== body['deviceId']) return refusal('TOKEN_INVALID');
      if (device.status === 'revoked') return refusal('DEVICE_SESSION_REVOKED');
      return success(issueTokens(device));
    },

    'POST /api/v1/auth/logout': member(({ body }, device) => {
      // Giving back the right refresh token deletes the device record, which frees its place and
      // takes it off the device list. A revoked device, by contrast, stays on the list.
      const { session } = device;
      if (body['deviceId'] !== device.deviceId) return refusal('VALIDATION_FAILED');
      // A refresh token that is not given back stays good; only the access tokens end then.
      if (session && body['refreshToken'] !== session.refreshToken) session.id = randomUUID();
      else devices.splice(devices.indexOf(device), 1);
      return success(null);
    }),

    'GET /api/v1/account/devices': member((_, caller) =>
      success(
        devices
          .filter((one) => one.account === caller.account)
          .map(({ authorizationId, displayName, deviceId, platform, appVersion, lastSeenAt, status, ...one }) => ({
            authorizationId,
            displayName,
            deviceId,
            platform,
            appVersion,
            lastSeenAt: TIME_FORMAT.format(lastSeenAt),
            currentDevice: one.session !== null && one.session === caller.session,
            status,
          })),
      ),
    ),

    'DELETE /api/v1/account/devices/:id': member(({ params }, caller) => {
      // Searches the caller's own active devices, so another account's id, or one revoked before,
      // is answered with NOT_FOUND. Callers may revoke the device they are using.
      const device = activeOf(caller.account).find((one) => one.authorizationId === params['id']);
      if (!device) return refusal('NOT_FOUND');
      // The session is left in place, because it is how the device's next call is recognised and
      // told that it was revoked.
      device.status = 'revoked';
      return success(null);
    }),

    'POST /api/v1/auth/push-tokens': member(({ body }, device) => {
      const token = asTrimmedText(body['token']);
      if (!token || body['provider'] !== 'expo' || body['platform'] !== 'android') return refusal('VALIDATION_FAILED');
      // A device holds one push token, and a later one replaces it.
      device.pushToken = token;
      return success(null);
    }),

    'DELETE /api/v1/auth/push-tokens': member((_, device) => {
      device.pushToken = null;
      return success(null);
    }),
  };

  // The list under `all` is the live array, read-only by type alone, so it shows later changes.
  return {
    routes,
    signIn,
    issueTokens,
    member,
    add,
    all: devices as readonly Device[],

    /** Ends the sessions of an account without revoking its devices. */
    endSessions(account: Account): void {
      // Revoked devices keep their session and go on being told that they are revoked. Active ones
      // lose both kinds of token at once.
      for (const device of activeOf(account)) device.session = null;
    },

    /** Takes the permission from every device of the user that is signed in now. */
    revokeSignedIn(username: string): void {
      // The username must match in case here, unlike at sign-in. Devices without a session are
      // left active.
      for (const device of devices) if (device.account.username === username && device.session) device.status = 'revoked';
    },

    /** Every access token given out so far counts as expired from now on. */
    expireAccessTokens(): void {
      // If five tokens are out, the bound becomes 6: serials 1 to 5 are refused and the next
      // token, number 6, is accepted. Sessions remain, so a refresh is enough to go on.
      oldestSerial = lastSerial + 1;
    },
  };
}

export type Devices = ReturnType<typeof createDevices>;
