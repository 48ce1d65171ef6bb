/*
 * Describes with superstruct the members of a profile request that matter here, and checks an
 * unknown value against them. Small structs for endpoints, workers and tiers are nested in two
 * request shapes, told apart by `mode`. The exported types are inferred from the same structs, so
 * a changed member changes the check and the type together. Members that no struct names pass
 * through, as `s.type` allows them.
 */
import * as s from 'superstruct';

const endpoint = s.type({ address: s.string(), port: s.number() });

const vlessConfig = s.type({
  uuid: s.string(),
  wsPath: s.string(),
  wsHost: s.string(),
  sni: s.string(),
  preferredIPs: s.array(endpoint),
  backupDomains: s.array(s.string()),
});

const worker = s.type({ ip: s.string(), port: s.number(), vc: vlessConfig });

const protocolEntry = s.type({
  type: s.string(),
  tag: s.string(),
  server: s.optional(s.string()),
  port: s.number(),
  sni: s.optional(s.string()),
  uuid: s.optional(s.string()),
  password: s.optional(s.string()),
  flow: s.optional(s.string()),
  alpn: s.optional(s.array(s.string())),
  obfs: s.optional(s.record(s.string(), s.string())),
  public_key: s.optional(s.string()),
  short_id: s.optional(s.string()),
  priority: s.optional(s.string()),
});

const relay = s.type({
  cdnDomain: s.optional(s.string()),
  cdnPort: s.number(),
  wsToken: s.optional(s.string()),
  sk6WsPort: s.number(),
  sk6WsPath: s.string(),
  suppressDirectSk6: s.boolean(),
  hasSk6Ws: s.boolean(),
});

const anytls = s.type({
  domain: s.string(),
  port: s.number(),
  password: s.string(),
  sni: s.optional(s.string()),
  innerServer: s.optional(s.string()),
  innerPort: s.optional(s.number()),
  innerToken: s.optional(s.string()),
});

const egressTier = s.type({
  kind: s.string(),
  nodeId: s.optional(s.number()),
  outbound: s.optional(s.type({ server: s.optional(s.string()), server_port: s.optional(s.number()) })),
});

const urlTest = s.type({
  interval_ms: s.optional(s.number()),
  google_egress_route_suppressed: s.optional(s.boolean()),
  ge_tiers: s.optional(s.type({ tiers: s.array(egressTier) })),
});

const common = { logLevel: s.string(), srs: s.string(), overridePreferredIPs: s.array(endpoint) };

/**
 * `s.defaulted` fills in a member only when it is undefined, so readers can use `ps` or `rqd` as
 * lists without a check. A null is not filled in and fails, for the optional members too.
 */
const nodeRequest = s.type({
  ...common,
  mode: s.literal('node'),
  lineIP: s.string(),
  port: s.number(),
  token: s.defaulted(s.string(), ''),
  relay: s.optional(relay),
  at: s.optional(anytls),
  ps: s.defaulted(s.array(protocolEntry), []),
  vw: s.defaulted(s.array(worker), []),
  vc: s.optional(vlessConfig),
  ut: s.defaulted(urlTest, {}),
  fp: s.defaulted(s.array(s.string()), []),
  ds: s.defaulted(s.array(s.string()), []),
  rqd: s.defaulted(s.array(s.string()), []),
  dfl: s.optional(s.string()),
  cm: s.optional(s.string()),
  lsd: s.defaulted(s.array(s.string()), []),
  urltestUrl: s.optional(s.string()),
});

const poolRequest = s.type({ ...common, mode: s.literal('vlessPool'), workers: s.array(worker) });

/** The part of a profile request that decides what the engine would dial. Throws at the first member that is wrong. */
export function readProfileRequest(request: unknown) {
  // Only `mode` is looked at here, so a pool request with a bad worker still fails against the
  // pool's own struct. A mode that is neither of the two goes to `nodeRequest`, whose literal
  // refuses it.
  const isPool = s.is(request, s.type({ mode: s.literal('vlessPool') }));
  // `create` rather than `assert`, because only `create` puts the defaults in.
  return isPool ? s.create(request, poolRequest) : s.create(request, nodeRequest);
}

export type NodeRequest = s.Infer<typeof nodeRequest>;
export type ProtocolEntry = s.Infer<typeof protocolEntry>;
export type VlessConfig = s.Infer<typeof vlessConfig>;
export type Worker = s.Infer<typeof worker>;
export type Endpoint = s.Infer<typeof endpoint>;
