import { ticketExpiryMs } from '@/utils/connection-manager';
import { MERGED_VLESS_ID, normalizeExpectedExitIps } from '@/utils/nodes/rows';
import type { NodeBuildParams } from '@/utils/tunnel/engine';
import type { EngineProfile, ReconnectMode, SupervisedNode, SupervisedTunnel } from './types';

/** What is kept of the supervised tunnel, so that it can be built again. */
export interface Kept {
  readonly userId: number;
  readonly connectionMode: ReconnectMode;
  config: EngineProfile;
  nodeId: number;
  nodeName: string;
  expectedExitIps: readonly string[];
  profileSessionExpiresAt: number | null;
  /** Null for the merged pool. */
  buildParams: NodeBuildParams | null;
}

/** The tunnel of a full reconnect. */
export interface ReconnectResult extends Omit<Kept, 'userId' | 'connectionMode' | 'buildParams'> {
  /** For the merged pool those of its first row. */
  buildParams: NodeBuildParams;
}

export function keep(tunnel: SupervisedTunnel): Kept {
  return {
    userId: tunnel.userId,
    connectionMode: tunnel.connectionMode ?? 'sk6',
    config: tunnel.profile,
    nodeId: tunnel.nodeId,
    nodeName: tunnel.nodeName ?? '所選節點',
    expectedExitIps: normalizeExpectedExitIps(tunnel.expectedExitIps),
    profileSessionExpiresAt: tunnel.profileSessionExpiresAt ?? null,
    buildParams: tunnel.buildParams ?? null,
  };
}

export function shownNode({ connectionMode, nodeId, nodeName }: Kept): SupervisedNode {
  return { regionId: connectionMode === 'vless_merged' ? MERGED_VLESS_ID : nodeId, nodeName };
}

/** How long the kept ticket still holds; null when that is not known. */
export function profileSessionLeftMs({ profileSessionExpiresAt: expiry }: Kept): number | null {
  if (expiry === null || !Number.isFinite(expiry)) return null;
  return ticketExpiryMs(expiry) - Date.now();
}

export const isProfileSessionExpired = (kept: Kept): boolean => (profileSessionLeftMs(kept) ?? Infinity) <= 0;
