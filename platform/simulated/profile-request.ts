import { z } from 'zod';

const endpoint = z.object({ address: z.string(), port: z.number() });

const vlessConfig = z.object({
  uuid: z.string(),
  wsPath: z.string(),
  wsHost: z.string(),
  sni: z.string(),
  preferredIPs: z.array(endpoint),
  backupDomains: z.array(z.string()),
});

const worker = z.object({ ip: z.string(), port: z.number(), vc: vlessConfig });

const protocolEntry = z.object({
  type: z.string(),
  tag: z.string(),
  server: z.string().optional(),
  port: z.number(),
  sni: z.string().optional(),
  uuid: z.string().optional(),
  password: z.string().optional(),
  flow: z.string().optional(),
  alpn: z.array(z.string()).optional(),
  obfs: z.record(z.string(), z.string()).optional(),
  public_key: z.string().optional(),
  short_id: z.string().optional(),
  priority: z.string().optional(),
});

const relay = z.object({
  cdnDomain: z.string().optional(),
  cdnPort: z.number(),
  wsToken: z.string().optional(),
  sk6WsPort: z.number(),
  sk6WsPath: z.string(),
  suppressDirectSk6: z.boolean(),
  hasSk6Ws: z.boolean(),
});

const anytls = z.object({
  domain: z.string(),
  port: z.number(),
  password: z.string(),
  sni: z.string().optional(),
  innerServer: z.string().optional(),
  innerPort: z.number().optional(),
  innerToken: z.string().optional(),
});

const urlTest = z.object({
  interval_ms: z.number().optional(),
  google_egress_route_suppressed: z.boolean().optional(),
  ge_tiers: z
    .object({
      tiers: z.array(
        z.object({
          kind: z.string(),
          nodeId: z.number().optional(),
          outbound: z.looseObject({ server: z.string().optional(), server_port: z.number().optional() }).optional(),
        }),
      ),
    })
    .optional(),
});

const common = { logLevel: z.string(), srs: z.string(), overridePreferredIPs: z.array(endpoint) };

/** The part of a profile request that decides what the engine would dial. */
export const profileRequest = z.discriminatedUnion('mode', [
  z.object({
    ...common,
    mode: z.literal('node'),
    lineIP: z.string(),
    port: z.number(),
    token: z.string().default(''),
    relay: relay.optional(),
    at: anytls.optional(),
    ps: z.array(protocolEntry).default([]),
    vw: z.array(worker).default([]),
    vc: vlessConfig.optional(),
    ut: urlTest.default({}),
    fp: z.array(z.string()).default([]),
    ds: z.array(z.string()).default([]),
    rqd: z.array(z.string()).default([]),
    dfl: z.string().optional(),
    cm: z.string().optional(),
    lsd: z.array(z.string()).default([]),
    urltestUrl: z.string().optional(),
  }),
  z.object({ ...common, mode: z.literal('vlessPool'), workers: z.array(worker) }),
]);

type ProfileRequest = z.infer<typeof profileRequest>;
export type NodeRequest = Extract<ProfileRequest, { mode: 'node' }>;
export type ProtocolEntry = z.infer<typeof protocolEntry>;
export type VlessConfig = z.infer<typeof vlessConfig>;
export type Worker = z.infer<typeof worker>;
export type Endpoint = z.infer<typeof endpoint>;
