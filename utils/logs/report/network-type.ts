import { asText } from '@/utils/common/check';
import { within } from '@/utils/common/deadline';
import { getCachedNetworkType, getNetInfoModule, type NetworkState } from '@/utils/network-state';

const READ_LIMIT_MS = 1_500;
const TOKEN_LENGTH = 20;
/** With the mark that the type is an older one. */
const CACHED_TYPE_LENGTH = 14;

type Missing = 'absent' | 'timeout' | 'empty';
const CODES: Record<Missing, string> = { absent: 'abs', timeout: 'tmo', empty: 'emp' };

async function readNow(network: NetworkState): Promise<{ type: string } | 'empty'> {
  try {
    const type = asText((await network.fetch()).type);
    return type === null ? 'empty' : { type };
  } catch {
    // The token itself says that the reading brought nothing.
    return 'empty';
  }
}

async function readType(): Promise<{ type: string } | Missing> {
  const network = getNetInfoModule();
  return network ? within(readNow(network), READ_LIMIT_MS, 'timeout' as const) : 'absent';
}

function normalize(type: string, length: number): string {
  const name = type.toLowerCase();
  if (name === 'unknown') return 'ni-unknown';
  if (name.length <= length && /^[a-z\d_]+$/.test(name)) return name;
  return `${name.replace(/[^a-z\d_]/g, '_').slice(0, length - 2)}_x`;
}

/** The network's type, or why it is not known, in at most 20 characters. */
export async function networkTypeToken(): Promise<string> {
  const outcome = await readType();
  if (typeof outcome === 'object') return normalize(outcome.type, TOKEN_LENGTH);
  const cached = getCachedNetworkType();
  return cached ? `${normalize(cached, CACHED_TYPE_LENGTH)}-c-${CODES[outcome]}` : `ni-${outcome}`;
}
