export { createLatencyMeter, type LatencyMeter, type MeasureOptions, type NodeLatencies } from './meter';
export type { LatencyProbeNode, LatencySource, NodeLatencyEntry, NodeLatencyMap } from './types';
