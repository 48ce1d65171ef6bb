import * as s from 'superstruct';
import {
  ANYTLS_OUTBOUND_TYPE,
  HYSTERIA2_OUTBOUND_TYPE,
  REALITY_PROTOCOL_TYPE,
  TAVMO_NATIVE_ENVELOPE_VALIDATE,
  TROJAN_OUTBOUND_TYPE,
} from '@/settings/engine';
import { devConsole } from '@/platform/console';
import type { JsonRecord } from '@/utils/common/check';

/** The kinds of legs that the native builder knows. */
export const CANONICAL_PROTOCOL_TYPES = [
  REALITY_PROTOCOL_TYPE,
  TROJAN_OUTBOUND_TYPE,
  HYSTERIA2_OUTBOUND_TYPE,
  ANYTLS_OUTBOUND_TYPE,
] as const;

const record = s.type({});
const texts = s.array(s.string());

const common = {
  lineIP: s.string(),
  port: s.number(),
  fpm: s.record(s.string(), s.string()),
  rf: s.optional(record),
  dfl: s.optional(s.string()),
  overridePreferredIPs: s.array(s.unknown()),
};

const VlessEnvelopeSchema = s.object({
  ...common,
  token: s.optional(s.string()),
  nodeType: s.literal('vless'),
  vc: record,
});

const NativeEnvelopeSchema = s.object({
  ...common,
  token: s.string(),
  nodeType: s.string(),
  fp: texts,
  relay: record,
  urltestUrl: s.optional(s.string()),
  at: s.optional(record),
  aw: s.optional(record),
  ps: s.array(s.type({ type: s.enums(CANONICAL_PROTOCOL_TYPES), tag: s.string(), port: s.number() })),
  ds: texts,
  ut: s.optional(record),
  da: record,
  od: s.optional(record),
  vw: s.array(record),
  f1: s.optional(record),
  rqd: texts,
  cm: s.optional(s.literal('smart')),
  lsd: s.optional(texts),
  flags: s.optional(record),
});

/**
 * Compares the members of a node's request and their types with what the native builder
 * reads. Returns the envelope as it is; a mismatch only leaves a console warning, which
 * holds no value of it.
 */
export function validateNativeEnvelope<E extends JsonRecord>(
  envelope: E,
  validates = TAVMO_NATIVE_ENVELOPE_VALIDATE,
): E {
  if (!validates) return envelope;
  const [error] = (envelope.nodeType === 'vless' ? VlessEnvelopeSchema : NativeEnvelopeSchema).validate(envelope);
  const issues = error?.failures() ?? [];
  if (issues.length === 0) return envelope;
  devConsole.warn('[native-envelope-validate]', {
    ev: 'native-envelope-validate-fail',
    nodeType: envelope.nodeType,
    envKeys: Object.keys(envelope),
    errCount: issues.length,
    errPaths: issues.map(({ path }) => path.join('.')),
  });
  return envelope;
}
