import { currentBrand, currentEnv } from '@/utils/backend/runtime-config';

export interface BrandFlags {
  enableRegistration: boolean;
  /** Anonymous free-trial sessions are valid. */
  enableFreeTrial: boolean;
  /** An anonymous account may become a full one. */
  enableAnonymousUpgrade: boolean;
  login: boolean;
  register: boolean;
  freeTraffic: boolean;
  /** Redeem codes and the free-traffic section. */
  promoCode: boolean;
  /**
   * The store, its orders and the recovery of a pending purchase. Whatever else has this name means the
   * community's chat.
   */
  reservation: boolean;
  /** Member sign-in, member tickets and the member service. */
  memberAuthEnabled: boolean;
  /** The member chooses between smart and global routing; without it routing is global. */
  connectionMode: boolean;
  foregroundProbeThrottleMs: number;
  foregroundProbeLite: boolean;
}

const DEFAULT_FLAGS: BrandFlags = {
  enableRegistration: false,
  enableFreeTrial: false,
  enableAnonymousUpgrade: false,
  login: true,
  register: false,
  freeTraffic: false,
  promoCode: false,
  reservation: false,
  memberAuthEnabled: false,
  connectionMode: false,
  foregroundProbeThrottleMs: 60_000,
  foregroundProbeLite: false,
};

/** A brand's row replaces the default record whole. */
export const FLAGS: Readonly<Record<string, BrandFlags>> = {
  veltrane: {
    enableRegistration: false,
    enableFreeTrial: true,
    enableAnonymousUpgrade: false,
    login: false,
    register: false,
    freeTraffic: true,
    promoCode: true,
    reservation: true,
    memberAuthEnabled: true,
    connectionMode: true,
    foregroundProbeThrottleMs: 300_000,
    foregroundProbeLite: true,
  },
};

/** Single flags that an environment changes, by environment and brand. */
const ENVIRONMENT_FLAGS: Readonly<Record<string, Readonly<Record<string, Partial<BrandFlags>>>>> = {};

function flags(): BrandFlags {
  const brand = currentBrand();
  return { ...(FLAGS[brand] ?? DEFAULT_FLAGS), ...ENVIRONMENT_FLAGS[currentEnv() ?? '']?.[brand] };
}

/** The running brand's features. Every read looks afresh: brand and environment may change while the app runs. */
export const BRAND_FEATURES: Readonly<Omit<BrandFlags, 'register'>> = {
  get enableRegistration() { return flags().enableRegistration; },
  get enableFreeTrial() { return flags().enableFreeTrial; },
  get enableAnonymousUpgrade() { return flags().enableAnonymousUpgrade; },
  get login() { return flags().login; },
  get freeTraffic() { return flags().freeTraffic; },
  get promoCode() { return flags().promoCode; },
  get reservation() { return flags().reservation; },
  get memberAuthEnabled() { return flags().memberAuthEnabled; },
  get connectionMode() { return flags().connectionMode; },
  get foregroundProbeThrottleMs() { return flags().foregroundProbeThrottleMs; },
  get foregroundProbeLite() { return flags().foregroundProbeLite; },
};
