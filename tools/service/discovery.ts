import { createHash } from 'node:crypto';
import { hashes, sign } from '@noble/ed25519';
import { sha512 } from '@noble/hashes/sha2.js';
import { BUILT_IN_BRAND_ID } from '@/settings/backend';
import {
  DEVELOPMENT_MANIFEST_HOSTS,
  DEVELOPMENT_ORIGINS,
  DEVELOPMENT_PLAIN_BRAND,
  DEVELOPMENT_ROUTES,
} from '@/settings/development';
import { DOH_RESOLVER_HOSTS } from '@/settings/discovery';
import { isRecord, type JsonRecord } from '@/utils/common/check';
import type { Lane, SignedIn } from './callers';
import { refusal, success, type Reply, type Routes, type ServiceRequest } from './exchange';
import type { Nodes } from './nodes';
import type { PlainNode, PlainNodes } from './plain/nodes';
import { DAY, isoTime, MINUTE, type World } from './world';

hashes.sha512 = sha512;

const KEY_ID = 'dev-1';
const TXT = 16;

/** Each lane has a record and a manifest of its own. */
const LANES = [
  { lane: 'member', brand: BUILT_IN_BRAND_ID, name: 'nodes.discovery.veltrane.test', query: '' },
  { lane: 'plain', brand: DEVELOPMENT_PLAIN_BRAND, name: 'plain.discovery.veltrane.test', query: '?brand=plain' },
] as const;

type Listed = Pick<PlainNode, 'id' | 'name' | 'region' | 'nodeType' | 'ip' | 'port' | 'config'>;

/** A node as the node list has it. Its configuration says where to look for the record. */
function rowOf({ id, name, region, nodeType, ip, port, config }: Listed, lane: Lane) {
  const dnsTxtDiscovery = {
    enabled: true,
    names: LANES.filter((one) => one.lane === lane).map((one) => one.name),
    dohEndpoints: [`https://${DOH_RESOLVER_HOSTS[0]}/dns-query`, `${DEVELOPMENT_ORIGINS[0]}/dns-query`],
    expectedKid: KEY_ID,
    maxAgeSec: 900,
  };
  const times = { createdAt: isoTime(0), updatedAt: isoTime(0) };
  const configText = JSON.stringify({ ...config, dnsTxtDiscovery });
  return { id, ...times, ip, port, name, displayName: name, region, nodeType, config: configText };
}

/** Test keys. The browser build knows the public halves of the first two. */
const SIGNING_KEYS = {
  'signing-1': '96ed743730a0eb7f12d4b78c4a767511fbfef274a227a775544f6baf660e4bdd',
  'signing-2': '520d482a741ed9da621e71fba90406aadaf0beac875f8c4c8a9705717f9a8a6f',
  stranger: '11'.repeat(32),
} as const;

/** JSON with sorted keys and no blanks: the form in which records are signed and hashed. */
function canonical(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(canonical).join(',')}]`;
  if (!isRecord(value)) return JSON.stringify(value);
  const members = Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1));
  return `{${members.map(([name, member]) => `${JSON.stringify(name)}:${canonical(member)}`).join(',')}}`;
}

/** The signed way to the nodes: a TXT record behind public resolvers and the manifest it names. */
export function createDiscovery({ now }: World, signedIn: SignedIn, nodes: Nodes, plainNodes: PlainNodes) {
  /** How the next record is made. Tests may change it. */
  const record = {
    seq: 7,
    signedWith: 'signing-1' as keyof typeof SIGNING_KEYS,
    /** Alters one byte of the record after it was signed. */
    changedByte: false,
    /** Null sends the app to the backend's own manifest route. */
    manifestUrl: `https://${DEVELOPMENT_MANIFEST_HOSTS[0]}/nodes.json` as string | null,
    /** Members that replace those of the record before it is signed. */
    members: {} as JsonRecord,
  };

  const memberNodes = () =>
    nodes.list.map(({ nodeId: id, displayName: name, region, probeIp: ip, probePort: port }): Listed => {
      return { id, name, region, nodeType: 'sk6', ip, port, config: {} };
    });

  const rows = (lane: Lane = 'member') =>
    (lane === 'plain' ? plainNodes.list : memberNodes()).map((node) => rowOf(node, lane));

  const manifest = (lane: Lane) => ({ nodes: rows(lane) });

  function txtRecord({ lane, brand, query }: (typeof LANES)[number]): string {
    const seconds = Math.floor(now() / 1000);
    const content = {
      v: 1,
      brand,
      env: 'production',
      aud: 'node-discovery',
      kid: KEY_ID,
      iat: seconds - MINUTE / 1000,
      exp: seconds + DAY / 1000,
      seq: record.seq,
      payload_hash: `sha256:${createHash('sha256').update(canonical(manifest(lane))).digest('hex')}`,
      ...(record.signedWith === 'signing-2' && { selector: 'signing-2' }),
      ...(record.manifestUrl && { manifest_url: record.manifestUrl + query }),
      ...record.members,
    };
    const key = Buffer.from(SIGNING_KEYS[record.signedWith], 'hex');
    const sig = Buffer.from(sign(Buffer.from(canonical(content)), key)).toString('base64url');
    const sent = record.changedByte ? { ...content, seq: record.seq + 1 } : content;
    return `tavmo1=${Buffer.from(JSON.stringify({ ...sent, sig })).toString('base64')}`;
  }

  /** A resolver's answer over HTTPS. Long texts come in quoted pieces of at most 255 characters. */
  function resolve({ query }: ServiceRequest): Reply {
    const asked = LANES.find(({ name }) => name === query.get('name'));
    if (!asked || query.get('type') !== 'TXT') return { status: 200, body: { Status: 3 } };
    const pieces = txtRecord(asked).match(/.{1,255}/g) ?? [];
    const data = pieces.map((piece) => `"${piece}"`).join(' ');
    return { status: 200, body: { Status: 0, Answer: [{ name: asked.name, type: TXT, TTL: 60, data }] } };
  }

  const routes: Routes = {
    'GET /dns-query': resolve,
    [`GET ${DEVELOPMENT_ROUTES.f}`]: signedIn((_, lane) => success(rows(lane))),
    [`GET ${DEVELOPMENT_ROUTES.j}`]: signedIn((_, lane) => success(manifest(lane))),
  };

  /** Plays the hosts that serve the manifest without asking who wants it. */
  function answerManifest({ path, query }: ServiceRequest): Reply {
    const lane = query.get('brand') === DEVELOPMENT_PLAIN_BRAND ? 'plain' : 'member';
    return path === '/nodes.json' ? success(manifest(lane)) : refusal('NOT_FOUND');
  }

  return { routes, record, rows, resolve, answerManifest };
}
