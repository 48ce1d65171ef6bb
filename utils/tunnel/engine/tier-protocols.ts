import type { JsonRecord } from '@/utils/common/check';

/** Notes on a profile record which protocols the plan allows. A profile text is the native builder's and stays. */
export function attachTierAllowedProtocols<Profile extends string | JsonRecord>(
  profile: Profile,
  allowed: readonly string[] | null,
): Profile {
  if (typeof profile === 'string' || allowed === null) return profile;
  return Object.assign(profile, { tier_allowed_protocols: allowed });
}
