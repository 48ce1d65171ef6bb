interface FlowStats {
  rxBytesPerSec: number;
  txBytesPerSec: number;
  uplinkTotalBytes: number;
  downlinkTotalBytes: number;
}

const TELLING_TOTAL_BYTES = 1_048_576;

/** Whether a traffic reading tells more than that nothing happens. */
export function shouldEmitFlowStats(stats: FlowStats, hasPrevious: boolean): boolean {
  const { rxBytesPerSec, txBytesPerSec, uplinkTotalBytes, downlinkTotalBytes } = stats;
  const isMoving = rxBytesPerSec > 0 || txBytesPerSec > 0;
  return !hasPrevious || isMoving || uplinkTotalBytes + downlinkTotalBytes >= TELLING_TOTAL_BYTES;
}

export function formatBatchedFailures(failures: readonly { name: string; error: string }[]): string {
  return `[${failures.map(({ name, error }) => `${name}:${error}`).join(', ')}]`;
}
