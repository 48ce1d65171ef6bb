import type { parseGoogleEgressCidrs } from '../../profile/egress-tiers';
import type { parseUrltestTuning } from '../../profile/urltest';
import type { CarrierDohBlocklist } from '../carrier';
import type { buildOdohServerConfig, DnsTransportEntry } from '../dns-options';
import type { Outbound } from '../outbound';

/** The choices from which a profile's document is laid out. */
export interface EngineOptions {
  srsCacheDir: string;
  routePlatform?: 'android';
  /** The app's own service is reached past the tunnel. On by default, as are the next two. */
  directControlPlane?: boolean;
  /** What lies inside the region is reached past the tunnel. */
  ruleRouting?: boolean;
  autoDetectInterface?: boolean;
  urltestUrl?: string | undefined;
  urltestConfig?: ReturnType<typeof parseUrltestTuning>;
  carrierCmDnsOverride?: boolean;
  carrierDohBlocklist?: { enabled: boolean; carrierSlug: string | null; block: CarrierDohBlocklist | undefined };
  disabledDohProviders?: readonly string[];
  odohServer?: ReturnType<typeof buildOdohServerConfig>;
  dnsTransports?: readonly DnsTransportEntry[] | undefined;
  /** In the profile, and in no group. */
  lastResortOutbounds?: readonly Outbound[];
  googleEgressOutbounds?: readonly Outbound[];
  googleEgressCidrs?: ReturnType<typeof parseGoogleEgressCidrs>;
  rejectQuicDomains?: readonly string[];
}

export const DIRECT_TAG = 'direct';

export const hasEgress = ({ googleEgressOutbounds = [] }: EngineOptions): boolean => googleEgressOutbounds.length > 0;

/** For a list with entries that are there only on a condition. */
export const when = <T>(condition: boolean, ...entries: T[]): T[] => (condition ? entries : []);
