import type { KeptTexts } from './host';

/** A record that is written on every change and found again after a reload. */
export function keep<T extends object>(texts: KeptTexts, key: string, start: T) {
  let record: T = { ...start, ...(JSON.parse(texts.getItem(key) ?? '{}') as Partial<T>) };
  return {
    get now(): Readonly<T> {
      return record;
    },
    change(change: Partial<T>): void {
      record = { ...record, ...change };
      texts.setItem(key, JSON.stringify(record));
    },
  };
}

export type Kept<T extends object> = ReturnType<typeof keep<T>>;
