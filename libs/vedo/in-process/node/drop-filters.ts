import {
  HYSTERIA2_OUTBOUND_TYPE,
  SK6_ANYTLS_TAG,
  SK6_DIRECT_TAG,
  SK6_SHADOWTLS_TAG,
  SK6_WS_CDN_TAG,
  TROJAN_OUTBOUND_TYPE,
} from '@/settings/engine';
import { DEFAULT_CELLULAR_DROP_LIST } from '@/settings/in-process-profile';
import { logApp } from '@/utils/logger';
import { textList } from '../../profile/config-values';
import { isRealityOutbound, type Outbound } from '../outbound';

/** Each answers whether a leg stays. */
export interface DropFilters {
  /** The index counts among the outbounds of one kind. */
  protocolFilter(outbound: Outbound, index: number): boolean;
  /** Path 1 is the sk6-anytls leg; its backups and other ports follow. */
  anytlsPathFilter(pathNumber: number): boolean;
}

const SK6_NAMES = [SK6_DIRECT_TAG, SK6_WS_CDN_TAG, SK6_ANYTLS_TAG, SK6_SHADOWTLS_TAG];
const TYPES_BY_NAME = new Map([
  ['trojan', TROJAN_OUTBOUND_TYPE],
  ['hysteria2', HYSTERIA2_OUTBOUND_TYPE],
]);
const REALITY_PREFIX = 'reality-';
const ANYTLS_PATH_PREFIX = 'anytls-p';

export const isSk6Name = (name: string): boolean => SK6_NAMES.includes(name);

function numbersAfter(prefix: string, names: readonly string[]): number[] {
  const named = names.filter((name) => name.startsWith(prefix));
  return named.map((name) => parseInt(name.slice(prefix.length), 10)).filter((number) => number >= 1);
}

function isProtocolName(name: string): boolean {
  const isNumbered = [REALITY_PREFIX, ANYTLS_PATH_PREFIX].some((prefix) => numbersAfter(prefix, [name]).length > 0);
  return isNumbered || TYPES_BY_NAME.has(name) || name === 'vless-fb';
}

export function parseDisableSubOutbounds(list: unknown): { sk6Family: ReadonlySet<string>; protocolTags: string[] } {
  const names = textList(list);
  for (const entry of names) {
    if (!isSk6Name(entry) && !isProtocolName(entry))
      logApp('warn', '[cfg] disableSubOutbounds 含未知 token', { entry });
  }
  return { sk6Family: new Set(names.filter(isSk6Name)), protocolTags: names.filter(isProtocolName) };
}

/** An empty list drops nothing; only a missing one means the default. */
export const parseCellularDropList = (value: unknown): readonly string[] =>
  Array.isArray(value) ? textList(value).map((name) => name.toLowerCase()) : DEFAULT_CELLULAR_DROP_LIST;

/** Turns names of legs into filters, and adds the sk6 legs among them to the set. Unknown names have no effect. */
export function applyCellularDropList(dropList: readonly string[], disabledSk6: Set<string>): DropFilters {
  const paths = numbersAfter(ANYTLS_PATH_PREFIX, dropList);
  const realityPlaces = numbersAfter(REALITY_PREFIX, dropList);
  const types = dropList.map((name) => TYPES_BY_NAME.get(name));
  for (const name of dropList.filter(isSk6Name)) disabledSk6.add(name);
  if (paths.includes(1)) disabledSk6.add(SK6_ANYTLS_TAG);
  return {
    protocolFilter: (outbound, index) =>
      isRealityOutbound(outbound) ? !realityPlaces.includes(index + 1) : !types.includes(outbound.type),
    anytlsPathFilter: (pathNumber) => !paths.includes(pathNumber),
  };
}
