import {
  classifyResolvedIp,
  CN_CIDR_LIST_VERSION,
  deriveCarrierReverseProxySuspected,
  getProbeResolution,
  matchesGoogleFamilyHostname,
} from '@/utils/probe-flight-registry';
import { readEgressDial } from './egress-dial';
import type { EngineLine, FireMarker } from './engine-line';

const DIALLED_IP = / connection to (\d{1,3}(?:\.\d{1,3}){3}):\d/;

/**
 * Sets the address that an app dialled for a Google host beside what our own lookup gave: a difference points
 * to a poisoned answer. Each finding is told once for a tunnel, without host or address.
 */
export function createGoogleDialWatch(fireMarker: FireMarker, hostOf: (text: string) => string | null) {
  const told = new Set<string>();

  return {
    observe({ text }: EngineLine): void {
      const hostname = hostOf(text);
      if (hostname === null) return;
      const leg = readEgressDial(text);
      const dialedIp = leg && DIALLED_IP.exec(text)?.[1];
      if (!dialedIp || !matchesGoogleFamilyHostname(hostname)) return;
      const finding = {
        leg,
        dialed_ip_class: classifyResolvedIp(dialedIp),
        probe_ip_class: getProbeResolution(hostname) ?? 'not_probed',
        carrier_reverse_proxy_suspected: deriveCarrierReverseProxySuspected({ hostname, dialedIp }),
        cn_cidr_list_version: CN_CIDR_LIST_VERSION,
      };
      const key = JSON.stringify(finding);
      if (told.has(key)) return;
      told.add(key);
      fireMarker('vpn-google-egress-dial', finding);
    },

    forget: (): void => told.clear(),
  };
}
