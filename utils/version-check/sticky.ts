import { keyValue } from '@/platform/key-value';
import { asRecord, asText, parseJson } from '@/utils/common/check';

/** A forced update, remembered so that it still shows when a later check fails. */
export interface StickyForceUpdateRecord {
  /** Brand and app version that the order was for. */
  id: string;
  u: string;
  message?: string;
  latestVersion?: string;
}

const KEY = 'vercheck.sticky';

export function stickyId(brand: string, version: string): string {
  return `${brand}@${version}`;
}

export function parseSticky(text: string | null, expectedId: string): StickyForceUpdateRecord | null {
  const { id, u, message, latestVersion } = asRecord(parseJson(text ?? '')) ?? {};
  const url = asText(u);
  if (id !== expectedId || url === null) return null;
  return {
    id: expectedId,
    u: url,
    ...(typeof message === 'string' && { message }),
    ...(typeof latestVersion === 'string' && { latestVersion }),
  };
}

/** What to remember after an answer: a record, null for nothing, or "keep" for what there is. */
export function stickyAfterSuccess(
  id: string,
  status: string,
  u?: string,
  message?: string,
  latestVersion?: string,
): StickyForceUpdateRecord | null | 'keep' {
  if (status !== 'force_update') return null;
  if (!u) return 'keep';
  return { id, u, ...(message !== undefined && { message }), ...(latestVersion !== undefined && { latestVersion }) };
}

let copy: StickyForceUpdateRecord | null | undefined;
let writes = 0;
/** What the last write has left in the store; undefined while that is not certain. */
let written: string | null | undefined;

export async function loadSticky(id: string): Promise<StickyForceUpdateRecord | null> {
  if (copy !== undefined) return copy;
  const writesBefore = writes;
  // A store that cannot be read remembers nothing.
  const text = await keyValue.get(KEY).catch(() => null);
  if (writes === writesBefore) copy = parseSticky(text, id);
  return copy ?? null;
}

export function saveSticky(record: StickyForceUpdateRecord | null): void {
  writes += 1;
  copy = record;
  const text = record && JSON.stringify(record);
  if (text === written) return;
  written = undefined;
  const own = writes;
  const write = text === null ? keyValue.remove(KEY) : keyValue.set(KEY, text);
  write.then(
    () => own === writes && (written = text),
    // The copy in memory serves this run; the next successful check writes again.
    () => undefined,
  );
}
