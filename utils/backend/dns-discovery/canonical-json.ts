import { isRecord } from '@/utils/common/check';

/** JSON with sorted keys and no blanks: what signer and reader must write alike. */
export function stableStringify(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map((item) => stableStringify(item ?? null)).join(',')}]`;
  if (!isRecord(value)) return JSON.stringify(value);
  const names = Object.keys(value).filter((name) => value[name] !== undefined);
  return `{${names.sort().map((name) => `${JSON.stringify(name)}:${stableStringify(value[name])}`).join(',')}}`;
}
