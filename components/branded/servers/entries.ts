import type { ServerListNode } from '@/utils/dashboard';

import { type KeloCountryGroup } from '../country-groups';

type Group = KeloCountryGroup<ServerListNode>;

/** One line of the list: a country with a single node, the head of a larger one, or a node below its head. */
export type Entry =
  | { kind: 'single'; key: string; group: Group; node: ServerListNode }
  | { kind: 'head'; key: string; group: Group; open: boolean }
  | { kind: 'node'; key: string; group: Group; node: ServerListNode; first: boolean; last: boolean };

export function listEntries(groups: readonly Group[], isOpen: (key: string) => boolean): Entry[] {
  return groups.flatMap((group): Entry[] => {
    const { key, nodes, visibleNodes, multi } = group;
    const [only] = nodes;
    if (!multi && only) return [{ kind: 'single', key, group, node: only }];
    const open = isOpen(key);
    const head: Entry = { kind: 'head', key, group, open };
    if (!open) return [head];
    const rows = visibleNodes.map((node, at): Entry => ({
      kind: 'node',
      key: `${key}/${node.region}`,
      group,
      node,
      first: at === 0,
      last: at === visibleNodes.length - 1,
    }));
    return [head, ...rows];
  });
}
