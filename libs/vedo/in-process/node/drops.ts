import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { getCachedNetworkType, isCellularNetwork, isWifiNetwork } from '@/utils/network-state';
import { getBannedOutboundsSync } from '@/utils/outbound-ban-list';
import { getDroppedSlowProxiesSync } from '@/utils/slow-proxy-drop-list';
import { failOpen } from '../fail-open';
import { applyCellularDropList, type DropFilters } from './drop-filters';
import type { NodeSettings } from './read-node';

type DropListGate = 'cellular' | 'wifi-treatCn' | 'skip-wifi' | 'skip-other';

/** Which legs the profile leaves out, for whatever reason. */
export interface Drops extends DropFilters {
  disabledSk6: ReadonlySet<string>;
  dropListGate: DropListGate;
}

function gateOf({ treatAsCn }: NodeSettings): DropListGate {
  if (isCellularNetwork()) return 'cellular';
  if (!isWifiNetwork()) return 'skip-other';
  return treatAsCn ? 'wifi-treatCn' : 'skip-wifi';
}

function tellDropList({ dropList, treatAsCn: treatCn }: NodeSettings, gatePath: DropListGate, disabledSk6: string[]) {
  const networkType = getCachedNetworkType();
  logApp('info', '[cfg][p0a+w4f] drop list 套用', { networkType, gatePath, treatCn, dropList, disabledSk6 });
  const dropListSize = dropList.length;
  const isCellular = gatePath === 'cellular';
  const marker = isCellular ? 'cellular-drop-applied-cellular' : 'cellular-drop-applied-wifi';
  fireMarker(marker, { gatePath, dropListSize, treatCn });
  if (isCellular && treatCn) fireMarker('treatCn-applied-cellular', { dropListSize });
}

/** Gathers the node's drop list, its disabled legs, and the legs that have lately failed or been slow. */
export function decideDrops(node: NodeSettings): Drops {
  const disabledSk6 = new Set(node.disabled.sk6Family);
  const filters: DropFilters[] = [];
  let dropListGate: DropListGate = 'skip-other';

  /** Answers whether there was anything to drop. */
  function drop(names: readonly string[]): boolean {
    filters.push(applyCellularDropList(names, disabledSk6));
    return names.length > 0;
  }

  function dropAndTell(line: string, field: string, names: readonly string[]): void {
    if (drop(names)) logApp('info', line, { [field]: names, disabledSk6: [...disabledSk6] });
  }

  failOpen('[cfg][p0a+w4f] drop list 評估 fail，跳過(fail-open)', undefined, () => {
    dropListGate = gateOf(node);
    if (!dropListGate.startsWith('skip') && drop(node.dropList)) tellDropList(node, dropListGate, [...disabledSk6]);
  });
  failOpen('[cfg][task211] disableSubOutbounds protocol-tag 套用 fail (fail-open)', undefined, () =>
    dropAndTell('[cfg][task211] disableSubOutbounds protocol-tag 套用', 'protocolTags', node.disabled.protocolTags),
  );
  failOpen('[cfg][agent17] ban list 套用 fail (fail-open)', undefined, () =>
    dropAndTell('[cfg][agent17] outbound ban list 套用', 'bannedOutbounds', [...getBannedOutboundsSync()]),
  );
  failOpen('[cfg][fix-D] slow proxy drop list 套用 fail (fail-open)', undefined, () =>
    dropAndTell('[cfg][fix-D] slow proxy drop list 套用', 'slowProxyDrops', [...getDroppedSlowProxiesSync()]),
  );

  return {
    disabledSk6,
    dropListGate,
    protocolFilter: (outbound, index) => filters.every(({ protocolFilter }) => protocolFilter(outbound, index)),
    anytlsPathFilter: (pathNumber) => filters.every(({ anytlsPathFilter }) => anytlsPathFilter(pathNumber)),
  };
}
