/** The free traffic as it was read, and the connection during which the reading began. */
export interface FreeTrafficReading {
  remainingMb: number;
  /** When the first part of it ends. */
  nextExpiresAt: string | null;
  epoch: number;
}

interface FreeTrafficInput {
  promoCodeBrand: boolean;
  isVpnConnected: boolean;
  freeTraffic: FreeTrafficReading | null;
  currentEpoch: number;
  paidVpnAccess: boolean;
}

type FreeTrafficVerdict =
  | { teardown: false; reason: string }
  | { teardown: true; reason: 'exhausted'; reading: FreeTrafficReading };

/** Whether the tunnel must go down because no free traffic is left. A reading of an earlier connection never ends this one. */
export function deriveKeloQuotaTeardown(input: FreeTrafficInput): FreeTrafficVerdict {
  const { freeTraffic: reading } = input;
  const keep = (reason: string): FreeTrafficVerdict => ({ teardown: false, reason });
  if (!input.promoCodeBrand) return keep('not-promo-brand');
  if (!input.isVpnConnected) return keep('not-connected');
  if (input.paidVpnAccess) return keep('paid-access');
  if (!reading) return keep('not-loaded');
  if (reading.epoch < input.currentEpoch) return keep('stale-reading');
  if (reading.remainingMb > 0) return keep('has-quota');
  return { teardown: true, reason: 'exhausted', reading };
}

interface PeriodInput {
  isVpnConnected: boolean;
  periodExhausted: boolean;
  readingEpoch: number | null;
  currentEpoch: number;
}

/** Whether the tunnel must go down because the plan's traffic of this period is used up. */
export function shouldTeardownPeriodQuota(input: PeriodInput): boolean {
  const { isVpnConnected, periodExhausted, readingEpoch, currentEpoch } = input;
  return isVpnConnected && periodExhausted && readingEpoch !== null && readingEpoch >= currentEpoch;
}
