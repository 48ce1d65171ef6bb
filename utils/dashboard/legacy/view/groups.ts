/*
 * Sorts node rows into three groups and orders each group by label. A row's group and its sort
 * label are both worked out from the same list of label fields, then `groupAndSortNodes` sorts
 * once and splits the result. The rows themselves are passed on unchanged, and the caller's array
 * keeps its order.
 */
import { asTrimmedText } from '@/utils/common/check';
import type { IpListNode, VisibleNode } from '@/utils/nodes/rows';

export const NODE_GROUP_ORDER = ['overseas-not-cn', 'cn', 'accel'] as const;

export type NodeGroup = (typeof NODE_GROUP_ORDER)[number];

export const NODE_GROUP_LABEL: Readonly<Record<NodeGroup, string>> = {
  'overseas-not-cn': '非中國節點',
  cn: '中國節點',
  accel: '海外加速',
};

export interface NodeGroupSection<Row = VisibleNode> {
  group: NodeGroup;
  label: string;
  nodes: readonly Row[];
}

/**
 * The order matters: the first field with text is the sort label, so `displayName` wins over
 * `name`.
 */
const LABEL_FIELDS = ['displayName', 'display_name', 'publicName', 'public_name', 'region', 'name'] as const;

type GroupedRow = Partial<Pick<IpListNode, 'nodeType' | (typeof LABEL_FIELDS)[number]>>;

const ACCEL_NODE_NAMES = ['海外加速'];
const CN_LABEL_PATTERNS = [/深圳/, /北京/, /上海/, /[廣广]州/, /杭州/, /中[國国]/];
const CN_REGION_TOKENS = [
  ...['cn', 'china'],
  ...['sz', 'shenzhen', 'bj', 'beijing', 'sh', 'shanghai', 'gz', 'guangzhou', 'hz', 'hangzhou'],
];

const labelsOf = (row?: GroupedRow | null) => LABEL_FIELDS.flatMap((field) => asTrimmedText(row?.[field]) ?? []);

export const getNodeSortLabel = (row?: GroupedRow | null): string => labelsOf(row)[0] ?? '';

/**
 * The accelerated group is tested first, so a 'vless' row in region 'shanghai' is still 'accel'. A
 * missing row ends up in 'overseas-not-cn'.
 */
export function classifyNodeGroup(row?: GroupedRow | null): NodeGroup {
  if (row?.nodeType === 'vless' || ACCEL_NODE_NAMES.includes(row?.name?.trim() ?? '')) return 'accel';
  if (labelsOf(row).some((label) => CN_LABEL_PATTERNS.some((pattern) => pattern.test(label)))) return 'cn';
  // Tokens must match whole words: 'HK-cn' splits into 'hk' and 'cn' and matches, while 'cnhk'
  // stays one word and does not.
  const regionWords = (row?.region ?? '').toLowerCase().split(/[^a-z0-9]+/);
  return regionWords.some((word) => CN_REGION_TOKENS.includes(word)) ? 'cn' : 'overseas-not-cn';
}

/** The groups that have rows, each in the order of its rows' labels. */
export function groupAndSortNodes<Row extends GroupedRow>(rows: readonly Row[]): NodeGroupSection<Row>[] {
  // `numeric` puts '節點2' before '節點10'.
  const collator = new Intl.Collator('zh-Hans-CN', { numeric: true, sensitivity: 'base' });
  const entries = rows.map((row) => ({ row, group: classifyNodeGroup(row), label: getNodeSortLabel(row) }));
  // Sorting before the split is enough, because `filter` keeps the order; equal labels stay in
  // input order.
  entries.sort((first, second) => collator.compare(first.label, second.label));
  return NODE_GROUP_ORDER.map((group) => ({
    group,
    label: NODE_GROUP_LABEL[group],
    nodes: entries.filter((entry) => entry.group === group).map(({ row }) => row),
  })).filter(({ nodes }) => nodes.length > 0);
}

export const flattenGroupedNodes = <Row>(sections: readonly NodeGroupSection<Row>[]): Row[] =>
  sections.flatMap(({ nodes }) => nodes);

export function groupAndSortNodesWithFlat<Row extends GroupedRow>(rows: readonly Row[]) {
  const sections = groupAndSortNodes(rows);
  return { sections, flat: flattenGroupedNodes(sections) };
}
