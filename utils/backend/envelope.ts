import { isRecord, parseJson } from '@/utils/common/check';

/** The JSON body of every reply of the backend. Code 0 is success. */
export interface BoEnvelope {
  code: number;
  /** For the user; may be empty. */
  msg: string;
  data?: unknown;
}

function asBoEnvelope(value: unknown): BoEnvelope | null {
  if (!isRecord(value)) return null;
  const { code, msg, data } = value;
  return typeof code === 'number' && typeof msg === 'string' ? { code, msg, data } : null;
}

/** Tells the backend's own answer from a portal page or a proxy's error page. */
export function isBoEnvelope(text: string): boolean {
  return asBoEnvelope(parseJson(text)) !== null;
}
