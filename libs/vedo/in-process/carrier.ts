import { asFiniteNumber, asList, asRecord } from '@/utils/common/check';
import { fireMarker } from '@/utils/fire-marker';
import { getLastCarrierSnapshot, type CarrierInfo } from '@/utils/telemetry/carrier';
import { textList } from '../profile/config-values';
import { isCnAnycastBlockedCarrier, MAINLAND_CARRIERS } from '../profile/mainland-network';

interface CarrierDecision {
  enabled: boolean;
  reason: string;
  matchedCarrierSlug: string | null;
}

/** The carriers' own encrypted resolvers: their ports, their names, and their ranges under each carrier's slug. */
export interface CarrierDohBlocklist {
  _ports?: readonly number[];
  _doh_fqdns?: readonly string[];
  [carrierSlug: `cn-${string}`]: readonly string[];
}

const REASON_STEMS = new Map([
  ['cn-mobile', 'cnMobileMatch'],
  ['cn-unicom', 'cnUnicomMatch'],
  ['cn-telecom', 'cnTelecomMatch'],
]);

export const resolveCarrierSnapshotForProfileBuild = (): CarrierInfo | null => getLastCarrierSnapshot()?.info ?? null;

/** What markers say of the carrier. */
export const carrierFields = (info: CarrierInfo | null) => ({
  networkCountryIso: info?.networkCountryIso ?? '',
  simCountryIso: info?.simCountryIso ?? '',
  mccMnc: info?.networkOperator || info?.carriers?.[0]?.mccMnc || '',
  simState: info?.simState ?? '',
  carrierSlug: info?.carrierSlug ?? '',
});

const disabled = (reason: string): CarrierDecision => ({ enabled: false, reason, matchedCarrierSlug: null });

/** Whether the phone is on a mainland carrier, whose name resolution a profile has to work around. */
export function decideCarrierCmDnsOverride(info: CarrierInfo | null, killSwitch: boolean): CarrierDecision {
  if (!killSwitch) return disabled('boKillSwitch');
  if (!info) return disabled('noCarrierSnapshot');
  const { platform, simState, networkCountryIso } = info;
  if (platform === 'desktop') return disabled('desktop');
  if (info.error === 'native_module_unavailable') return disabled('nativeUnavailable');
  if (info.deprecated) return disabled('iosDeprecated');
  if (simState === 'absent') {
    if (networkCountryIso !== 'cn') return disabled('noSim');
    fireMarker('sprint27-2.0.31-a6-simless-cn-wifi-fallback', { simState, networkCountryIso, platform });
  }

  const slugs = (info.carriers ?? []).map(({ carrierSlug }) => carrierSlug);
  const mainlandAt = slugs.findIndex(isCnAnycastBlockedCarrier);
  const slug = info.carrierSlug || slugs[mainlandAt] || '';
  const stem = REASON_STEMS.get(slug);
  if (!stem) return disabled('notCnMobile');
  return { enabled: true, reason: mainlandAt > 0 ? `${stem}DualSim` : stem, matchedCarrierSlug: slug };
}

export function parseCarrierDohBlocklist(value: unknown): CarrierDohBlocklist | undefined {
  const record = asRecord(value) ?? {};
  const ports = asList(record._ports).flatMap((element) => {
    const port = asFiniteNumber(element) ?? 0;
    return port >= 1 && port <= 65_535 ? [Math.floor(port)] : [];
  });
  const texts = ['_doh_fqdns', ...MAINLAND_CARRIERS].map((key) => [key, textList(record[key])] as const);
  const lists = [['_ports', ports] as const, ...texts].filter(([, list]) => list.length > 0);
  return lists.length > 0 ? (Object.fromEntries(lists) as CarrierDohBlocklist) : undefined;
}

const HTTPS_PORT = 443;

/** The part of a blocklist that concerns one carrier. */
export function blockedFor(carrierSlug: string | null, block: CarrierDohBlocklist | undefined) {
  const cidrs = carrierSlug?.startsWith('cn-') ? block?.[carrierSlug as `cn-${string}`] : undefined;
  return { cidrs: cidrs ?? [], ports: block?._ports ?? [HTTPS_PORT], fqdns: block?._doh_fqdns ?? [] };
}

/** Decides by the last reading of the carrier, and gives the two options of a profile that follow from it. */
export function carrierOptions(killSwitch: boolean, blocklist: unknown) {
  const decision = decideCarrierCmDnsOverride(resolveCarrierSnapshotForProfileBuild(), killSwitch);
  const { enabled, matchedCarrierSlug: carrierSlug } = decision;
  const carrierDohBlocklist = { enabled, carrierSlug, block: parseCarrierDohBlocklist(blocklist) };
  return { decision, options: { carrierCmDnsOverride: enabled, carrierDohBlocklist } };
}

export const overrideLine = ({ enabled }: CarrierDecision): string =>
  enabled ? '[CMDnsOverride] applied' : '[CMDnsOverride] skip';
