import { z } from 'zod';
import {
  ANYTLS_OUTBOUND_TYPE,
  HYSTERIA2_OUTBOUND_TYPE,
  REALITY_PROTOCOL_TYPE,
  TAVMO_NATIVE_ENVELOPE_VALIDATE,
  TROJAN_OUTBOUND_TYPE,
} from '@/settings/engine';
import type { JsonRecord } from '@/utils/common/check';

/** The kinds of legs that the native builder knows. */
export const CANONICAL_PROTOCOL_TYPES = [
  REALITY_PROTOCOL_TYPE,
  TROJAN_OUTBOUND_TYPE,
  HYSTERIA2_OUTBOUND_TYPE,
  ANYTLS_OUTBOUND_TYPE,
] as const;

const record = z.looseObject({});
const texts = z.array(z.string());

const common = {
  lineIP: z.string(),
  port: z.number(),
  fpm: z.record(z.string(), z.string()),
  rf: record.optional(),
  dfl: z.string().optional(),
  overridePreferredIPs: z.array(z.unknown()),
};

const VlessEnvelopeSchema = z.strictObject({
  ...common,
  token: z.string().optional(),
  nodeType: z.literal('vless'),
  vc: record,
});

const NativeEnvelopeSchema = z.strictObject({
  ...common,
  token: z.string(),
  nodeType: z.string(),
  fp: texts,
  relay: record,
  urltestUrl: z.string().optional(),
  at: record.optional(),
  aw: record.optional(),
  ps: z.array(z.looseObject({ type: z.enum(CANONICAL_PROTOCOL_TYPES), tag: z.string(), port: z.number() })),
  ds: texts,
  ut: record.optional(),
  da: record,
  od: record.optional(),
  vw: z.array(record),
  f1: record.optional(),
  rqd: texts,
  cm: z.literal('smart').optional(),
  lsd: texts.optional(),
  flags: record.optional(),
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
  const schema = envelope.nodeType === 'vless' ? VlessEnvelopeSchema : NativeEnvelopeSchema;
  const issues = schema.safeParse(envelope).error?.issues ?? [];
  if (issues.length === 0) return envelope;
  console.warn('[native-envelope-validate]', {
    ev: 'native-envelope-validate-fail',
    nodeType: envelope.nodeType,
    envKeys: Object.keys(envelope),
    errCount: issues.length,
    errPaths: issues.map(({ path }) => path.join('.')),
  });
  return envelope;
}
