import { asFiniteNumber, asList, asRecord } from '@/utils/common/check';
import { trimmed } from '../../profile/config-values';
import { serverName } from '../../profile/endpoint';

interface BackupDomain {
  domain: string;
  ip?: string | undefined;
  type?: string | undefined;
  priority?: number | undefined;
}

function readEntry(element: unknown): BackupDomain[] {
  const entry = asRecord(element) ?? { domain: element };
  const domain = serverName(entry.domain);
  if (!domain) return [];
  const priority = asFiniteNumber(entry.priority) ?? undefined;
  return [{ domain, ip: serverName(entry.ip) ?? undefined, type: trimmed(entry.type), priority }];
}

const rank = ({ priority }: BackupDomain) => priority ?? Number.MAX_VALUE;

/** Lowest priority number first; those without one last, in their order. */
export const parseBackupDomainEntries = (list: unknown): BackupDomain[] =>
  asList(list)
    .flatMap(readEntry)
    .sort((a, b) => rank(a) - rank(b));
