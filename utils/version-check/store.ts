export interface VersionSnapshot {
  /** "ok", "recommend_update" or "force_update"; any other answer of the backend shows nothing. */
  readonly status: string;
  readonly message?: string | undefined;
  /** Where the update is downloaded. */
  readonly u?: string | undefined;
  readonly latestVersion?: string | undefined;
  readonly signedUpdateManifest?: string | undefined;
  /** The member postponed the prompt. */
  readonly dismissed: boolean;
  /** Taken from the remembered forced update after a failed check. */
  readonly fromSticky: boolean;
}

let snapshot: VersionSnapshot = { status: 'ok', dismissed: false, fromSticky: false };
const listeners = new Set<() => void>();

export function getVersionSnapshot(): VersionSnapshot {
  return snapshot;
}

export function changeVersionSnapshot(change: Partial<VersionSnapshot>): void {
  snapshot = { ...snapshot, ...change };
  listeners.forEach((listener) => listener());
}

export function subscribeVersion(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export function dismissUpdate(): void {
  changeVersionSnapshot({ dismissed: true });
}
