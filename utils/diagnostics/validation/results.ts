/*
 * Builds the verdict objects that both judges return, so that their fields are filled alike.
 */
import type { Evidence } from './evidence';
import type { SoftValidationReason, SoftValidationResult } from './types';

/**
 * One shared object for all cancelled checks, frozen so that no caller can alter it for the
 * others.
 */
export const CANCELLED: SoftValidationResult = Object.freeze({
  status: 'unverified',
  reason: 'vpn-probe-cancelled',
  ip: null,
  rawIp: null,
  throughput: null,
});

export function unverified(reason: SoftValidationReason, evidence: Evidence): SoftValidationResult {
  const { probeIp, rawIp, finalThroughput } = evidence;
  return { status: 'unverified', reason, ip: probeIp ?? rawIp, rawIp, throughput: finalThroughput };
}

/**
 * The status comes after the spread, as it has to replace `unverified`.
 */
export function verified(reason: SoftValidationReason, evidence: Evidence): SoftValidationResult {
  return { ...unverified(reason, evidence), status: 'verified' };
}

/** What every line on a verdict tells. */
export function briefly({ probeIp, rawIp, throughputBytesGained }: Evidence) {
  return { probeIp, rawIp, throughputBytesGained };
}
