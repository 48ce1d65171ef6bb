import { asList, asRecord, asText } from '@/utils/common/check';

const A_RECORD = 1;

export const ASK_FOR_DNS_JSON = Object.freeze({ Accept: 'application/dns-json' });

/** Where a resolver tells a host's addresses. The endpoint may have parameters of its own. */
export function aRecordsUrl(endpoint: string, host: string): string {
  return `${endpoint}${endpoint.includes('?') ? '&' : '?'}name=${encodeURIComponent(host)}&type=A`;
}

/** The addresses in a resolver's JSON answer, in its order. Aliases and records of other types are passed over. */
export function readARecords(answer: unknown): string[] {
  return asList(asRecord(answer)?.['Answer']).flatMap((entry) => {
    const record = asRecord(entry);
    return (record?.['type'] === A_RECORD && asText(record['data'])) || [];
  });
}
