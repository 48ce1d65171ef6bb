type SnapshotCallback = () => Promise<unknown>;

let callback: SnapshotCallback | null = null;

/** The screen that a log report asks what it shows. Returns what takes this one off again. */
export function registerManualReportUiSnapshotCallback(next: SnapshotCallback): () => void {
  callback = next;
  return () => {
    if (callback === next) callback = null;
  };
}

/** Called by a report that the member sends himself. Never rejects. */
export async function fireManualReportUiSnapshot(): Promise<void> {
  try {
    await callback?.();
  } catch {
    // The report goes out without the snapshot.
  }
}
