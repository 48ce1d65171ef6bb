/*
 * Obtains a device credential in two steps: a probe of whether the backend supports rolling
 * credentials, then the request that issues one for this device. Both share the capability cache,
 * which the probe fills and a refused issue can overturn. Whatever prevents a credential comes out
 * as a fallback with its reason, on which enabling stores the refresh token instead.
 */
import { credentialOfReply, type DeviceQuickLoginCredential } from './credential';
import { getCanonicalDeviceBinding, storageStrategyFor } from './device';
import { ask, authenticatedPost } from './request';

const QUICK_LOGIN_CAPABILITY_CACHE_MS = 300_000;
const CAPABILITY_TIMEOUT_MS = 8_000;

type FallbackReason = 'unsupported' | 'unavailable';
type QuickLoginCapability = 'supported' | FallbackReason;

export type DeviceQuickLoginIssueResult =
  | { status: 'issued'; credential: DeviceQuickLoginCredential }
  | { status: 'fallback'; reason: FallbackReason };

/** Only the backend's clear word is kept: trouble may have passed by the next time. */
let capabilityCache: { checkedAt: number; status: 'supported' | 'unsupported' } | null = null;

const fallback = (reason: FallbackReason): DeviceQuickLoginIssueResult => ({ status: 'fallback', reason });

async function probeCapability(): Promise<QuickLoginCapability> {
  // Taken before the request, so the time spent waiting for the answer counts towards the cache's
  // age.
  const checkedAt = Date.now();
  // An answer 299,999 ms old still serves; at 300,000 ms the backend is asked again.
  if (capabilityCache && checkedAt - capabilityCache.checkedAt < QUICK_LOGIN_CAPABILITY_CACHE_MS) {
    return capabilityCache.status;
  }
  const request = { method: 'GET', timeoutMs: CAPABILITY_TIMEOUT_MS };
  const { isSuccess, isUnsupported, data } = await ask('/api/auth/quick-login/capability', request);
  const { supported, version, rotation } = data ?? {};
  // A backend that offers another version or way of rotation does not count as supporting this
  // one.
  const isSupported = isSuccess && supported === true && version === 1 && rotation === 'rolling_single_use';
  // Leaves the cache untouched, so the next call probes again.
  if (!isSupported && !isUnsupported) return 'unavailable';
  capabilityCache = { checkedAt, status: isSupported ? 'supported' : 'unsupported' };
  return capabilityCache.status;
}

async function issue(): Promise<DeviceQuickLoginIssueResult> {
  const capability = await probeCapability();
  if (capability !== 'supported') return fallback(capability);
  const binding = await getCanonicalDeviceBinding();
  if (!binding) return fallback('unavailable');
  const body = { ...binding, storageStrategy: storageStrategyFor(binding.platform) };
  const { isSuccess, isUnsupported, data } = await authenticatedPost('/api/auth/quick-login/issue', body);
  if (isUnsupported) {
    // Replaces a cached "supported", so that calls in the next five minutes fall back without
    // another issue request.
    capabilityCache = { checkedAt: Date.now(), status: 'unsupported' };
    return fallback('unsupported');
  }
  // A successful reply with a malformed credential also ends as unavailable, and the cached
  // capability stays.
  const credential = isSuccess ? credentialOfReply(data, binding) : null;
  return credential ? { status: 'issued', credential } : fallback('unavailable');
}

/** Asks the backend for a credential of this device. Never rejects: without one, the refresh token serves. */
export function issueDeviceQuickLoginCredential(): Promise<DeviceQuickLoginIssueResult> {
  return issue().catch(() => fallback('unavailable'));
}
