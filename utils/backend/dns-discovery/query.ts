import { httpRequest } from '@/platform/http';
import { asList, asRecord } from '@/utils/common/check';
import { startDeadline } from '@/utils/common/deadline';
import { isAllowedDohEndpoint } from './hosts';

const QUERY_TIMEOUT_MS = 8000;
const TXT = 16;
const ANSWERS_MAX = 8;

/** Resolvers write a text either as it is or in quoted pieces, with a backslash before quotes inside. */
function joinPieces(data: string): string {
  const text = data.trim();
  if (!text.startsWith('"')) return text;
  const pieces = text.match(/"(?:[^"\\]|\\.)*"/g) ?? [];
  return pieces.map((piece) => piece.slice(1, -1).replace(/\\(.)/g, '$1')).join('');
}

/** The texts that a resolver has under a name. Rejects when it does not answer. */
export async function queryTxt(name: string, endpoint: string): Promise<string[]> {
  if (!isAllowedDohEndpoint(endpoint)) return [];
  const deadline = startDeadline(QUERY_TIMEOUT_MS);
  try {
    const query = `${endpoint.includes('?') ? '&' : '?'}name=${encodeURIComponent(name)}&type=TXT`;
    const headers = { Accept: 'application/dns-json' };
    const reply = await httpRequest(endpoint + query, { headers, signal: deadline.signal });
    if (!reply.ok) throw new Error(`DoH HTTP ${reply.status}`);
    const answers = asRecord(await reply.json())?.['Answer'];
    const texts = asList(answers).flatMap((answer) => {
      const { type, data } = asRecord(answer) ?? {};
      return type === TXT && typeof data === 'string' ? [joinPieces(data)] : [];
    });
    return texts.slice(0, ANSWERS_MAX);
  } finally {
    deadline.end();
  }
}
