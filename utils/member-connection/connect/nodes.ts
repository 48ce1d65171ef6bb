import { asFiniteNumber, asRecord, asText, optionalText, type JsonRecord } from '@/utils/common/check';

export interface MemberNode {
  nodeId: number;
  /** "healthy" marks a node that is fit to be picked. */
  health?: string;
  region?: string;
  displayName?: string;
  /** Where its distance can be measured. */
  probeIp?: string;
  probePort?: number;
}

export interface MemberNodeCatalogue {
  /** In the service's order. */
  nodes: readonly MemberNode[];
  version: unknown;
  /** Wins over the one of the ticket configuration. */
  ticketEndpoint: string | null;
}

function readNode(row: unknown): MemberNode[] {
  const { nodeId, health, region, displayName, probeIp, probePort } = asRecord(row) ?? {};
  const id = asFiniteNumber(nodeId) ?? 0;
  if (!Number.isSafeInteger(id) || id <= 0) return [];
  return [
    {
      nodeId: id,
      health: optionalText(health),
      region: optionalText(region),
      displayName: optionalText(displayName),
      probeIp: optionalText(probeIp),
      probePort: asFiniteNumber(probePort) ?? undefined,
    },
  ];
}

export function readMemberNodes({ nodes, version, ticketEndpoint }: JsonRecord): MemberNodeCatalogue {
  return {
    nodes: Array.isArray(nodes) ? nodes.flatMap(readNode) : [],
    version,
    ticketEndpoint: asText(ticketEndpoint),
  };
}

/** The first healthy node, else the first one. */
export function pickMemberNode(nodes: readonly MemberNode[] | null | undefined): MemberNode | null {
  return nodes?.find(({ health }) => health === 'healthy') ?? nodes?.[0] ?? null;
}
