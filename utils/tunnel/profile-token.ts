import { asText, isRecord, parseJson, type JsonRecord } from '@/utils/common/check';

type Profile = string | JsonRecord;

/** A copy of the profile that may be changed; null when it is no JSON. */
export function parseProfileConfig(profile: Profile): unknown {
  try {
    return parseJson(typeof profile === 'string' ? profile : JSON.stringify(profile));
  } catch {
    return null;
  }
}

/** Every record, at any depth, that carries a ticket's token. */
function tokenHolders(value: unknown): JsonRecord[] {
  if (Array.isArray(value)) return value.flatMap(tokenHolders);
  if (!isRecord(value)) return [];
  return [...(asText(value.token) === null ? [] : [value]), ...Object.values(value).flatMap(tokenHolders)];
}

export const configContainsProfileToken = (profile: Profile): boolean =>
  tokenHolders(parseProfileConfig(profile)).length > 0;

/** The profile with a new ticket, in the form in which it came. The given one stays as it is. */
export function replaceProfileToken(profile: Profile, token: string): Profile {
  const copy = parseProfileConfig(profile);
  if (!isRecord(copy)) throw new Error('無法解析 VPN profile 以刷新 session');
  const holders = tokenHolders(copy);
  if (holders.length === 0) throw new Error('VPN profile 未找到可刷新 token');
  for (const holder of holders) holder.token = token;
  return typeof profile === 'string' ? JSON.stringify(copy) : copy;
}
