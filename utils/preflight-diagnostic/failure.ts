/*
 * Turns a failed request into a probe result whose error kind is its message's first 64
 * characters.
 */
import type { PreflightProbeResult } from './types';

export const errorKindOf = (message: string): string => message.slice(0, 64);

export function failedProbe({ message, elapsedMs }: { message: string; elapsedMs: number }): PreflightProbeResult {
  return { ok: false, latencyMs: elapsedMs, errorKind: errorKindOf(message) };
}
