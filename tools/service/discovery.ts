import { createHash } from 'node:crypto';
import { ed25519 } from '@noble/curves/ed25519.js';
import { BUILT_IN_BRAND_ID } from '@/settings/backend';
import { DEVELOPMENT_MANIFEST_HOSTS, DEVELOPMENT_ORIGINS, DEVELOPMENT_ROUTES } from '@/settings/development';
import { DOH_RESOLVER_HOSTS } from '@/settings/discovery';
import { isRecord, type JsonRecord } from '@/utils/common/check';
import type { Devices } from './devices';
import { refusal, success, type Reply, type Routes, type ServiceRequest } from './exchange';
import type { Nodes } from './nodes';
import { DAY, isoTime, MINUTE, type World } from './world';

const KEY_ID = 'dev-1';
const NAME = 'nodes.discovery.veltrane.test';
const TXT = 16;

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
export function createDiscovery({ now }: World, devices: Devices, nodes: Nodes) {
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

  /** Nodes as the node list of the older lane has them. Their configuration says where to look for the record. */
  const rows = () =>
    nodes.list.map((node) => ({
      id: node.nodeId,
      createdAt: isoTime(0),
      updatedAt: isoTime(0),
      ip: node.probeIp,
      port: node.probePort,
      name: node.displayName,
      displayName: node.displayName,
      region: node.region,
      nodeType: 'sk6',
      config: JSON.stringify({
        dnsTxtDiscovery: {
          enabled: true,
          names: [NAME],
          dohEndpoints: [`https://${DOH_RESOLVER_HOSTS[0]}/dns-query`, `${DEVELOPMENT_ORIGINS[0]}/dns-query`],
          expectedKid: KEY_ID,
          maxAgeSec: 900,
        },
      }),
    }));

  const manifest = () => ({ nodes: rows() });

  function txtRecord(): string {
    const seconds = Math.floor(now() / 1000);
    const content = {
      v: 1,
      brand: BUILT_IN_BRAND_ID,
      env: 'production',
      aud: 'node-discovery',
      kid: KEY_ID,
      iat: seconds - MINUTE / 1000,
      exp: seconds + DAY / 1000,
      seq: record.seq,
      payload_hash: `sha256:${createHash('sha256').update(canonical(manifest())).digest('hex')}`,
      ...(record.signedWith === 'signing-2' && { selector: 'signing-2' }),
      ...(record.manifestUrl && { manifest_url: record.manifestUrl }),
      ...record.members,
    };
    const key = Buffer.from(SIGNING_KEYS[record.signedWith], 'hex');
    const sig = Buffer.from(ed25519.sign(Buffer.from(canonical(content)), key)).toString('base64url');
    const sent = record.changedByte ? { ...content, seq: record.seq + 1 } : content;
    return `tavmo1=${Buffer.from(JSON.stringify({ ...sent, sig })).toString('base64')}`;
  }

  /** A resolver's answer over HTTPS. Long texts come in quoted pieces of at most 255 characters. */
  function resolve({ query }: ServiceRequest): Reply {
    if (query.get('name') !== NAME || query.get('type') !== 'TXT') return { status: 200, body: { Status: 3 } };
    const pieces = txtRecord().match(/.{1,255}/g) ?? [];
    const data = pieces.map((piece) => `"${piece}"`).join(' ');
    return { status: 200, body: { Status: 0, Answer: [{ name: NAME, type: TXT, TTL: 60, data }] } };
  }

  const routes: Routes = {
    'GET /dns-query': resolve,
    [`GET ${DEVELOPMENT_ROUTES.f}`]: devices.member(() => success(rows())),
    [`GET ${DEVELOPMENT_ROUTES.j}`]: devices.member(() => success(manifest())),
  };

  /** Plays the hosts that serve the manifest without asking who wants it. */
  function answerManifest({ path }: ServiceRequest): Reply {
    return path === '/nodes.json' ? success(manifest()) : refusal('NOT_FOUND');
  }

  return { routes, record, rows, resolve, answerManifest };
}

export type Discovery = ReturnType<typeof createDiscovery>;
