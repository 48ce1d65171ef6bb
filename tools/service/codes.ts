/*
 * Redeems promo codes and lists the free traffic they brought, for two kinds of owner. A member's
 * records live in the membership, a device's in a map kept here, but both go through the same
 * redeem, which checks the code and lets grant put a record into the owner's list. The lists are
 * changed in place, so whoever passes one in must pass the stored list and not a copy.
 */
import { asTrimmedText } from '@/utils/common/check';
import type { Account, Devices, MemberHandler } from './devices';
import { refusal, success, type Reply, type Routes } from './exchange';
import { remainingMb, type FreeTraffic, type Memberships } from './membership';
import { DAY, isoTime, type World } from './world';

/** Promo codes that anybody may redeem once. One that grants nothing has expired. */
const PROMO_CODES: Record<string, { grantedMb: number; days: number }> = {
  FREE1G: { grantedMb: 1024, days: 7 },
  FREE5GB: { grantedMb: 5120, days: 30 },
  SPRING2025: { grantedMb: 0, days: 0 },
};

/**
 * Exactly eight digits in upper-case hexadecimal: "0A1B2C3D" passes, "0a1b2c3d" does not.
 */
const isShortDeviceId = (value: unknown): value is string => typeof value === 'string' && /^[0-9A-F]{8}$/.test(value);

function statusOfTraffic(traffic: FreeTraffic, now: number): string {
  // Expiry is tested first and includes the very moment of validUntil, so traffic that is both
  // used up and out of date reads as expired.
  if (traffic.validUntil <= now) return 'expired';
  return remainingMb(traffic, now) > 0 ? 'active' : 'depleted';
}

/** Promo codes, and the free traffic that they bring: to a member, or to a device of a brand without members. */
export function createCodes({ now }: World, devices: Devices, { of }: Memberships) {
  const trafficByDevice = new Map<string, FreeTraffic[]>();

  const totalRemainingMb = (held: FreeTraffic[]) => held.reduce((total, one) => total + remainingMb(one, now()), 0);

  function grant(held: FreeTraffic[], promoCode: string, usedMb = 0): FreeTraffic {
    // A code outside the table yields a record of 0 MB and 0 days. That can only come from
    // addTraffic, since redeem turns such codes away beforehand.
    const { grantedMb, days } = PROMO_CODES[promoCode] ?? { grantedMb: 0, days: 0 };
    const traffic = { promoCode, grantedMb, usedMb, createdAt: now(), validUntil: now() + days * DAY };
    // Put in front, so the records are listed newest first.
    held.unshift(traffic);
    return traffic;
  }

  function redeem(held: FreeTraffic[], code: unknown): Reply {
    // Letter case does not matter: "free1g" is looked up, and stored, as "FREE1G".
    const promoCode = asTrimmedText(code)?.toUpperCase() ?? '';
    const promo = PROMO_CODES[promoCode];
    if (!promo) return refusal('INVALID');
    // SPRING2025 is in the table with 0 MB, so it answers EXPIRED, where an unknown code answers
    // INVALID.
    if (promo.grantedMb === 0) return refusal('EXPIRED');
    // The limit holds for each list, so every member or device may use a code once. Records stay
    // after they expire, which means that a code can't be redeemed again when its days are over.
    if (held.some((one) => one.promoCode === promoCode)) return refusal('REDEEM_LIMIT');
    const { grantedMb, validUntil } = grant(held, promoCode);
    // The granted amount is that of this code alone, while the remaining one sums up the whole
    // list, the new record included.
    return success({ grantedMb, remainingMb: totalRemainingMb(held), validUntil: isoTime(validUntil) });
  }

  /** A member's call that has to name the version in which promo codes are spoken of. */
  const redeemer = (handle: MemberHandler) =>
    devices.member((request, device) =>
      request.header('x-member-ticket-version') === '2' ? handle(request, device) : refusal('VALIDATION_FAILED'),
    );

  const routes: Routes = {
    'POST /api/v1/member/redeem': redeemer(({ body }, { account }) => redeem(of(account).freeTraffic, body['code'])),

    'GET /api/v1/member/redeem/records': redeemer((_, { account }) => {
      const held = of(account).freeTraffic;
      // The spread copies each record, so the times become text in the answer only and the stored
      // ones stay numbers that can be compared.
      const records = held.map((traffic) => ({
        ...traffic,
        createdAt: isoTime(traffic.createdAt),
        validUntil: isoTime(traffic.validUntil),
        status: statusOfTraffic(traffic, now()),
      }));
      return success({ records, remainingMb: totalRemainingMb(held) });
    }),

    'POST /api/client/veltrane/redeem': ({ body: { code, deviceId, legacyDeviceId } }) => {
      // The legacy id may be left out, but if given it must be well formed and differ from the
      // device id. The list is chosen by the device id alone.
      const isOtherId = isShortDeviceId(legacyDeviceId) && legacyDeviceId !== deviceId;
      if (!isShortDeviceId(deviceId) || (legacyDeviceId !== undefined && !isOtherId)) return refusal('VALIDATION_FAILED');
      const held = trafficByDevice.get(deviceId) ?? [];
      // Stored before redeeming, because redeem adds to this very array. After a refusal a new
      // device keeps an empty list, which reads the same as having none.
      trafficByDevice.set(deviceId, held);
      return redeem(held, code);
    },

    'GET /api/client/veltrane/redeem/records': ({ query }) => {
      const deviceId = query.get('deviceId');
      if (!isShortDeviceId(deviceId)) return refusal('VALIDATION_FAILED');
      // Reading stores nothing; an unknown device simply gets no records and a total of 0.
      const held = trafficByDevice.get(deviceId) ?? [];
      const records = held.map((traffic) => ({
        code: traffic.promoCode,
        grantedMb: traffic.grantedMb,
        usedMb: traffic.usedMb,
        remainingMb: remainingMb(traffic, now()),
        redeemedAt: isoTime(traffic.createdAt),
        validUntil: isoTime(traffic.validUntil),
      }));
      return success({ records, remainingMb: totalRemainingMb(held) });
    },
  };

  return {
    routes,
    // Skips the checks of redeem, so it can add the same code twice or start with some traffic
    // used.
    addTraffic: (account: Account, promoCode: string, usedMb = 0) => grant(of(account).freeTraffic, promoCode, usedMb),
  };
}
