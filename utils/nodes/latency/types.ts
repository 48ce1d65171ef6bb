/** A node whose distance can be measured. */
export interface LatencyProbeNode {
  id: number;
  /** An address or a name; may be empty. */
  ip: string;
  port: number;
  nodeType: string;
  config: string;
}

export interface NodeLatencyEntry {
  /** Whole milliseconds; null while there is no result, or after a failure. */
  readonly latency: number | null;
  /** Only during the node's first measurement. */
  readonly measuring: boolean;
}

/** By node id. A map never changes; a new result makes a new one. */
export type NodeLatencyMap = Readonly<Record<number, NodeLatencyEntry>>;

/** Why a list is measured: where it came from, or what is about to happen. */
export type LatencySource = 'cache' | 'fresh' | 'connect-flow' | 'recovered';
