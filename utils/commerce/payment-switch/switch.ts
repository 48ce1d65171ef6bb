import { asRecord } from '@/utils/common/check';
import { systemClock } from '@/utils/common/clock';
import { guarded } from '@/utils/common/guarded';
import { logApp } from '@/utils/logger';
import { getPaymentConfig } from '@/utils/member-api';
import { callWithMemberAuth } from '@/utils/member-auth-retry';
import { readCache, removeCache, writeCache, type Confirmation } from './cache';

export const PAYMENT_CONFIG_SYNC_INTERVAL_MS = 1_800_000;
export const PAYMENT_DISABLED = 'PAYMENT_DISABLED';

/** While it is "unknown" buying stays possible, and the service refuses what it must. */
type PaymentSwitchState = 'on' | 'off' | 'unknown';

let state: PaymentSwitchState = 'unknown';
/** When "on" or "off" was last confirmed; 0 for never. */
let confirmedAt = 0;
/** Rises with every reset, so that an answer for the member before is dropped. */
let generation = 0;
const listeners = new Set<() => void>();

function setState(next: PaymentSwitchState): void {
  if (next === state) return;
  state = next;
  [...listeners].forEach((listener) => guarded(listener));
}

function confirm(confirmation: Confirmation, trigger: string): void {
  confirmedAt = confirmation.at;
  writeCache(confirmation, trigger);
  setState(confirmation.state);
}

/** Tells later whether a reset or a confirmation came in between. */
function watchForNews(): () => boolean {
  const before = { generation, confirmedAt };
  return () => generation !== before.generation || confirmedAt !== before.confirmedAt;
}

async function hydrate(now: number): Promise<void> {
  if (confirmedAt !== 0) return;
  const isOvertaken = watchForNews();
  const cached = await readCache();
  if (!cached || isOvertaken()) return;
  confirmedAt = cached.at;
  setState(cached.state);
  logApp('info', '[PAYCFG] cache_hit', { outcome: cached.state, pastMs: now - cached.at });
}

async function askService(trigger: string, now: number): Promise<void> {
  const isOvertaken = watchForNews();
  const { ok, httpStatus, data, errorCode } = await callWithMemberAuth(getPaymentConfig);
  if (isOvertaken()) return logApp('info', '[PAYCFG] fetch_stale', { outcome: state, trigger, httpStatus });
  const isEnabled = asRecord(data)?.['purchaseEnabled'];
  if (ok && typeof isEnabled === 'boolean') {
    confirm({ state: isEnabled ? 'on' : 'off', at: now }, trigger);
    return logApp('info', '[PAYCFG] fetch_ok', { outcome: state, trigger });
  }
  setState('unknown');
  logApp('warn', '[PAYCFG] fetch_fail', { httpStatus, errCode: ok ? 'BAD_SHAPE' : errorCode, trigger });
}

export function paymentSwitch(): PaymentSwitchState {
  return state;
}

export function subscribePaymentSwitch(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** Asks the service, unless it has told within the last half hour. */
export async function refreshPaymentConfig(trigger: string, now = systemClock.now()): Promise<PaymentSwitchState> {
  await hydrate(now);
  const pastMs = now - confirmedAt;
  const isFresh = confirmedAt !== 0 && pastMs >= 0 && pastMs < PAYMENT_CONFIG_SYNC_INTERVAL_MS;
  if (isFresh) logApp('info', '[PAYCFG] sync_skipped', { outcome: state, trigger, pastMs });
  else await askService(trigger, now);
  return state;
}

/** Takes the error code of any purchase reply; two of them tell of the switch. */
export function noteServerReject(errCode: string | null, trigger: string, now = systemClock.now()): void {
  if (errCode === PAYMENT_DISABLED) confirm({ state: 'off', at: now }, trigger);
  else if (errCode === 'PAYMENT_CONFIG_UNAVAILABLE') setState('unknown');
  else return;
  logApp('warn', '[PAYCFG] server_reject', { errCode, outcome: state, trigger });
}

/** The service lists its products only while it sells them. */
export function noteProductsOk(now = systemClock.now()): void {
  confirm({ state: 'on', at: now }, 'products');
}

export function resetPaymentConfig(): void {
  generation += 1;
  confirmedAt = 0;
  removeCache();
  setState('unknown');
}
