import { asRecord, asText } from '@/utils/common/check';

const A_RECORD = 1;

/** The addresses in a resolver's JSON answer, in its order. Aliases and records of other types are passed over. */
export function readARecords(answer: unknown): string[] {
  const records = asRecord(answer)?.['Answer'];
  if (!Array.isArray(records)) return [];
  return records.flatMap((entry: unknown) => {
    const record = asRecord(entry);
    return (record?.['type'] === A_RECORD && asText(record['data'])) || [];
  });
}
