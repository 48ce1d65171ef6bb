import { isPositiveBytes } from './bytes';
import type { QuotaView } from './view';

/** True or false once the service was clear about it, else null. */
export type Availability = boolean | null;

/** Whether the member may have a tunnel, as far as subscription and usage tell. */
export function memberEntitlementAvailable(
  status: string | null,
  { expired, exhausted, availableBytes }: QuotaView,
  dataStatus: string | null,
): Availability {
  if (expired || exhausted) return false;
  if (status === 'ACTIVE' || isPositiveBytes(availableBytes)) return true;
  if (status === 'EXPIRED' || status === 'NO_SUBSCRIPTION') return false;
  const isSure = availableBytes !== null && dataStatus !== 'PARTIAL' && dataStatus !== 'ERROR';
  return isSure ? false : null;
}

/** Tells when a member who had nothing left may have a tunnel again. */
export function decideMemberEntitlementGain(
  previous: Availability,
  status: string | null,
  view: QuotaView,
  dataStatus: string | null,
): { next: Availability; gain: boolean; now: Availability } {
  const now = memberEntitlementAvailable(status, view, dataStatus);
  return { next: now ?? previous, gain: previous === false && now === true, now };
}
