/*
 * Ties one latency meter to a component: the meter is made once, started on mount and told of each
 * change of the connection, and what it publishes through its subscription redraws the caller.
 */
import { useEffect, useState, useSyncExternalStore } from 'react';
import { createLatencyMeter, type NodeLatencies } from '@/utils/nodes/latency';

/** How far the nodes are, for as long as the screen lives. */
export function useNodeLatency(isVpnConnected = false): NodeLatencies {
  const [meter] = useState(() => createLatencyMeter());
  const latencyMap = useSyncExternalStore(meter.subscribe, meter.getShown);
  useEffect(() => meter.start(), [meter]);
  useEffect(() => meter.setVpnConnected(isVpnConnected), [meter, isVpnConnected]);
  const { measureAll, getRawLatencySnapshot, waitForMeasurePass } = meter;
  return { latencyMap, measureAll, getRawLatencySnapshot, waitForMeasurePass };
}
