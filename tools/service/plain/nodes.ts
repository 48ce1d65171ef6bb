/*
 * Keeps the nodes that the plain backend offers and answers probes sent to their addresses. The
 * seed is built through sk6 and vless, which fill in defaults, and the leg helpers, which make the
 * protocol entries of a configuration. Lookups search the one mutable list at call time, so a
 * change made by a test shows at once.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { plausibleLatency } from '@/platform/simulated/latency';
import type { JsonRecord } from '@/utils/common/check';
import { wait } from '../delivery';
import type { Reply } from '../exchange';
import type { World } from '../world';

/** A node as the backend keeps it. The app gets its configuration as text. */
export interface PlainNode {
  id: number;
  name: string;
  region: string;
  nodeType: 'sk6' | 'vless';
  /**
   * Probes find a node by this address, so of two nodes sharing one, the later would not be found.
   */
  ip: string;
  port: number;
  config: JsonRecord;
  /** Under which the internet sees its users. */
  exitIp: string;
}

/**
 * Twelve bytes give 16 base64url characters, without padding.
 */
const secret = () => randomBytes(12).toString('base64url');

/**
 * The extra members are spread last, so they override the defaults: node 203 enters at its own ip
 * but has another exitIp.
 */
function sk6(id: number, name: string, region: string, ip: string, more: Partial<PlainNode> = {}): PlainNode {
  return { id, name, region, nodeType: 'sk6', ip, port: 8443, config: {}, exitIp: ip, ...more };
}

/**
 * Starts from sk6 and overrides its type, port and configuration; the exit stays the node's own
 * ip.
 */
function vless(id: number, name: string, ip: string): PlainNode {
  const config = { uuid: randomUUID(), wsHost: `worker-${id}.veltrane.test`, wsPath: '/ws' };
  return sk6(id, name, '海外', ip, { nodeType: 'vless', port: 443, config });
}

const leg = (type: string, port: number, more: JsonRecord) => ({ type, tag: type, port, sni: 'cdn.veltrane.test', ...more });
/**
 * A function, not a constant, so that each node gets a password of its own.
 */
const trojan = () => leg('trojan', 2053, { password: secret() });
const reality = () => leg('vless-reality', 443, { uuid: randomUUID(), public_key: secret(), short_id: 'ab12' });
const hysteria2 = (exitIp: string) =>
  leg('hysteria2', 2083, {
    password: secret(),
    obfs: { type: 'salamander', password: secret() },
    productionVisible: true,
    productionProof: { exitIps: [exitIp] },
  });

const TOKYO_EXIT = '203.0.113.233';

/** An address decides its distance; these make 201 the nearest, then 202 and 204. */
const seedNodes = (): PlainNode[] => [
  sk6(201, '香港 01', '香港', '203.0.113.160'),
  sk6(202, '香港 02', '香港', '203.0.113.138'),
  sk6(203, '日本 01', '东京', '203.0.113.174', {
    exitIp: TOKYO_EXIT,
    config: { expectedExitIps: [TOKYO_EXIT], protocols: [trojan(), hysteria2(TOKYO_EXIT)] },
  }),
  sk6(204, '新加坡 01', '新加坡', '203.0.113.121', {
    config: { connectionRotation: { enabled: true, minMinutes: 15, maxMinutes: 30 } },
  }),
  sk6(205, '美国 01', '洛杉矶', '203.0.113.145', { config: { protocols: [reality(), trojan()] } }),
  sk6(206, '上海 01', '上海', '203.0.113.139', { config: { treatCn: true } }),
  vless(211, 'Worker 01', '203.0.113.135'),
  vless(212, 'Worker 02', '203.0.113.184'),
];

export function createPlainNodes({ setTimer }: World) {
  /** Tests may change the nodes, or empty the list. */
  const list = seedNodes();
  const at = (address: string) => list.find(({ ip }) => ip === address);

  return {
    list,
    at,

    // Throws on an unknown id, so a mistyped one fails here and not later as undefined.
    withId(id: number): PlainNode {
      const node = list.find((one) => one.id === id);
      if (!node) throw new Error(`no node has the id ${id}`);
      return node;
    },

    /** Plays the nodes' own addresses: a probe is answered after the node's distance. */
    async answerProbe(host: string): Promise<Reply | null> {
      // Null says that the host is none of these nodes; a test that empties the list gets it for
      // every host.
      if (!at(host)) return null;
      await wait(plausibleLatency(host), setTimer);
      return { status: 204 };
    },
  };
}

export type PlainNodes = ReturnType<typeof createPlainNodes>;
