/*
 * Keeps the last confirmed state of the payment switch in the device's key-value store. Failures
 * of the store are swallowed, so callers never have to handle them.
 */
import { keyValue } from '@/platform/key-value';
import { asFiniteNumber, asRecord, parseJson } from '@/utils/common/check';
import { logApp } from '@/utils/logger';

export const PAYMENT_CONFIG_CACHE_KEY = 'diz104.paycfg';

export interface Confirmation {
  state: 'on' | 'off';
  at: number;
}

/** The cache only saves a request: without it the switch lives in memory. */
const doWithout = () => null;

export async function readCache(): Promise<Confirmation | null> {
  const text = await keyValue.get(PAYMENT_CONFIG_CACHE_KEY).catch(doWithout);
  const cached = asRecord(parseJson(text ?? ''));
  const state = cached?.['state'];
  const at = asFiniteNumber(cached?.['at']);
  // Only the shape is checked here, so an old entry is still returned and the caller must judge
  // its age.
  return at !== null && (state === 'on' || state === 'off') ? { state, at } : null;
}

/**
 * Returns before the write is done; a failed write leaves no log line.
 */
export function writeCache(confirmation: Confirmation, trigger: string): void {
  keyValue
    .set(PAYMENT_CONFIG_CACHE_KEY, JSON.stringify(confirmation))
    .then(() => logApp('info', '[PAYCFG] cache_write', { outcome: confirmation.state, trigger }), doWithout);
}

export function removeCache(): void {
  keyValue.remove(PAYMENT_CONFIG_CACHE_KEY).catch(doWithout);
}
