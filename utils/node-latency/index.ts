export { createLatencyMeter, type LatencyMeter, type MeasureOptions } from './meter';
export type { LatencyProbeNode, LatencySource, NodeLatencyEntry, NodeLatencyMap } from './types';
