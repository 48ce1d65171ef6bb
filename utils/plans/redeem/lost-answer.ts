import { systemClock } from '@/utils/common/clock';
import { fetchRedeemRecords, type RedeemRecord } from './records';

/** The phone's clock and the service's may differ by so much. */
const CLOCK_TOLERANCE_MS = 120_000;

/** When each code was first sent whose answer is still missing. */
const sentAt = new Map<string, number>();
/** When the member was last told of a code's grant. */
const toldAt = new Map<string, number>();

/** Follows a code whose answer may get lost: the service may have granted its traffic all the same. */
export function followRedeem(promoCode: string) {
  const code = promoCode.toUpperCase();
  const earlier = sentAt.get(code);
  const start = earlier ?? systemClock.now();
  const told = toldAt.get(code) ?? -Infinity;
  sentAt.set(code, start);

  function answered({ ok }: { ok: boolean }): void {
    sentAt.delete(code);
    if (ok) toldAt.set(code, systemClock.now());
  }

  /** Tells this redeem of the code from an earlier one by its time. */
  function isThisOne(record: RedeemRecord): boolean {
    const at = Date.parse(record.redeemedAt ?? '');
    const isInTime = at >= start - CLOCK_TOLERANCE_MS && at <= systemClock.now() + CLOCK_TOLERANCE_MS;
    return record.code.toUpperCase() === code && isInTime && at > told + CLOCK_TOLERANCE_MS;
  }

  return {
    /** An earlier sending of the code is still without an answer. */
    isRepeated: earlier !== undefined,
    answered,

    /** The grant that the service has on record, with all that is left now; null while it shows none. */
    async findGrant() {
      const { ok, records, totalRemainingMb } = await fetchRedeemRecords();
      if (!ok) return 'unreadable';
      const record = records.find(isThisOne);
      if (!record) return null;
      answered({ ok: true });
      return { grantedMb: record.grantedMb, balanceMb: totalRemainingMb, expiresAt: record.expiresAt ?? '' };
    },
  };
}
