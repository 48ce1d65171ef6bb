import type { Clock } from '@/utils/common/clock';
import type { NetworkReading } from '@/utils/network-state';

export type Network = Pick<NetworkReading, 'type' | 'isConnected' | 'isInternetReachable'>;

export interface MemberAutoRecoverOptions {
  clock: Clock;
  /** Returns how to unsubscribe; null where the device tells nothing of its network. */
  subscribe(listener: (network: Network) => void): (() => void) | null;
  fetchState(): Promise<Network | null>;
  isForeground(): boolean;
  /** Null lets the connect start, "busy" is asked again, and any other text is the reason to give up. */
  preflight(): string | null;
  /** Starts the connect. */
  onFire(nodeId: number | null): void;
  onMarker(name: 'member_auto_recover' | 'member_netinfo_evt', fields: Record<string, unknown>): void;
}
