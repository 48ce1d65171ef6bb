import { asTrimmedText } from '@/utils/common/check';
import type { Account, Devices, MemberHandler } from './devices';
import { refusal, success, type Routes } from './exchange';
import { remainingMb, type FreeTraffic, type Memberships } from './membership';
import { DAY, isoTime, type World } from './world';

/** Promo codes that anybody may redeem once. One that grants nothing has expired. */
const PROMO_CODES: Record<string, { grantedMb: number; days: number }> = {
  FREE1GB: { grantedMb: 1024, days: 7 },
  FREE5GB: { grantedMb: 5120, days: 30 },
  SPRING2025: { grantedMb: 0, days: 0 },
};

function statusOfTraffic(traffic: FreeTraffic, now: number): string {
  if (traffic.validUntil <= now) return 'expired';
  return remainingMb(traffic, now) > 0 ? 'active' : 'depleted';
}

/** Promo codes, and the free traffic that they bring. */
export function createCodes({ now }: World, devices: Devices, { of, totalRemainingMb }: Memberships) {
  function addTraffic(account: Account, promoCode: string, usedMb = 0): void {
    const { grantedMb, days } = PROMO_CODES[promoCode] ?? { grantedMb: 0, days: 0 };
    const traffic = { promoCode, grantedMb, usedMb, createdAt: now(), validUntil: now() + days * DAY };
    of(account).freeTraffic.unshift(traffic);
  }

  /** A member's call that has to name the version in which promo codes are spoken of. */
  const redeemer = (handle: MemberHandler) =>
    devices.member((request, device) =>
      request.header('x-member-ticket-version') === '2' ? handle(request, device) : refusal('VALIDATION_FAILED'),
    );

  const routes: Routes = {
    'POST /api/v1/member/redeem': redeemer(({ body }, { account }) => {
      const promoCode = asTrimmedText(body['code'])?.toUpperCase() ?? '';
      const promo = PROMO_CODES[promoCode];
      const { freeTraffic } = of(account);
      if (!promo) return refusal('INVALID');
      if (promo.grantedMb === 0) return refusal('EXPIRED');
      if (freeTraffic.some((one) => one.promoCode === promoCode)) return refusal('REDEEM_LIMIT');
      addTraffic(account, promoCode);
      return success({
        grantedMb: promo.grantedMb,
        remainingMb: totalRemainingMb(of(account)),
        validUntil: isoTime(now() + promo.days * DAY),
      });
    }),

    'GET /api/v1/member/redeem/records': redeemer((_, { account }) => {
      const records = of(account).freeTraffic.map((traffic) => ({
        ...traffic,
        createdAt: isoTime(traffic.createdAt),
        validUntil: isoTime(traffic.validUntil),
        status: statusOfTraffic(traffic, now()),
      }));
      return success({ records, remainingMb: totalRemainingMb(of(account)) });
    }),
  };

  return { routes, addTraffic };
}
