export { createLatencyMeter, type LatencyMeter, type MeasureOptions, type NodeLatencies } from './meter';
export { measureLatencyTcpConnect } from './tcp';
export type { LatencyProbeNode, LatencySource, NodeLatencyEntry, NodeLatencyMap } from './types';
