import { currentBrand } from '@/utils/backend/runtime-config';
import { asFiniteNumber, asRecord, asTrimmedText, parseJson, type JsonRecord } from '@/utils/common/check';
import { base64UrlDecode, utf8Encode } from '@/utils/common/codec';
import { allowedManifestUrl } from './hosts';

const PREFIX = 'tavmo1=';
const TEXT_MAX_LENGTH = 8192;
const JSON_MAX_BYTES = 4096;
const CLOCK_SKEW_SEC = 300;

/** What a signed record says about the nodes. */
export interface SignedTxtRecord {
  kid: string;
  /** Newer records have higher numbers. */
  seq: number;
  /** Hash of the manifest that the record vouches for. */
  payloadHash: string | null;
  /** Where the manifest is; null means at the backend. */
  manifestUrl: string | null;
}

function readJsonText(text: string): string | null {
  if (text.startsWith('{')) return text;
  if (!/^[\w+/-]*={0,2}$/.test(text)) return null;
  try {
    const bytes = base64UrlDecode(text);
    return bytes.length > JSON_MAX_BYTES ? null : String.fromCharCode(...bytes);
  } catch {
    return null; // No Base64, no record.
  }
}

/** The JSON object in a TXT record; null when there is none. Its content is unchecked. */
export function parseTxtPayload(record: string): JsonRecord | null {
  const text = record.trim();
  if (text.length > TEXT_MAX_LENGTH) return null;
  const json = readJsonText(text.startsWith(PREFIX) ? text.slice(PREFIX.length).trim() : text);
  return json === null || utf8Encode(json).length > JSON_MAX_BYTES ? null : asRecord(parseJson(json));
}

/** The record when it is meant for this app, now, and is not older than the last accepted one. */
export function checkTxtPayload(payload: JsonRecord, expectedKid: string, lastSeq: number): SignedTxtRecord | null {
  const { v, brand, env, aud, kid, payload_hash: hash, manifest_url: url } = payload;
  const [iat, exp, seq] = [payload['iat'], payload['exp'], payload['seq']].map(asFiniteNumber);
  const now = Math.floor(Date.now() / 1000);
  const isMeant =
    v === 1 && brand === currentBrand() && env === 'production' && aud === 'node-discovery' && kid === expectedKid;
  const isTimely = iat != null && iat <= now + CLOCK_SKEW_SEC && exp != null && exp >= now - CLOCK_SKEW_SEC;
  if (!isMeant || !isTimely || seq == null || !Number.isInteger(seq) || seq <= 0 || seq < lastSeq) return null;

  const payloadHash = typeof hash === 'string' && /^sha256:[0-9a-f]{64}$/i.test(hash) ? hash : null;
  const manifestUrl = asTrimmedText(url);
  if (hash !== undefined && payloadHash === null) return null;
  if (url !== undefined && (payloadHash === null || !manifestUrl || !allowedManifestUrl(manifestUrl))) return null;
  return { kid: expectedKid, seq, payloadHash, manifestUrl };
}
