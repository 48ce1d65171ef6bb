import { randomBytes, randomUUID } from 'node:crypto';
import { CONNECT_TICKET_PREFIX, CONNECTION_REF_PREFIX } from '@/settings/ticket';
import type { JsonRecord } from '@/utils/common/check';
import type { Account, Device, Devices } from './devices';
import { refusal, success, type Routes } from './exchange';
import type { Memberships } from './membership';
import type { Node, Nodes } from './nodes';
import { isoTime, MINUTE, SECOND, type World } from './world';

const TICKET_LIFE_MS = 30 * MINUTE;
const MAX_CONNECTIONS = 2;
const MAX_TICKETS_PER_MINUTE = 30;

/** A ticket that was given out and not yet handed back. */
export interface Connection {
  device: Device;
  nodeId: number;
  connectionRef: string;
  issuedAt: number;
}

const newToken = () => CONNECT_TICKET_PREFIX + randomBytes(24).toString('base64url');
const newReference = () => CONNECTION_REF_PREFIX + randomBytes(24).toString('base64url');

/** Everything about a node that is the same for all its protocols. */
function nodeConfiguration({ nodeId }: Node): JsonRecord {
  return {
    nodeId,
    urltestUrl: 'https://connectivity.veltrane.test/generate_204',
    urltestConfig: { tolerance_ms: 50, interval_ms: 180_000, idle_timeout_s: 1800, interrupt_exist_connections: false },
    fallbackPriority: ['vless-reality', 'hysteria2', 'sk6-anytls', 'sk6-ws-cdn', 'sk6-direct'],
    fingerprintMap: { 'vless-reality': 'chrome', trojan: 'chrome', anytls: 'firefox' },
  };
}

function protocolProfiles({ nodeId, probeIp: server }: Node, expiresAt: number): JsonRecord[] {
  const session = () => ({
    profileSession: { token: newToken(), expiresAt: isoTime(expiresAt), ttlSeconds: TICKET_LIFE_MS / SECOND },
  });
  const password = () => randomBytes(12).toString('base64url');
  const serverName = `node-${nodeId}.veltrane.test`;
  const cdn = `cdn-${nodeId}.veltrane.test`;
  return [
    { protocol: 'sk6-direct', server, serverPort: 8443, ...session() },
    {
      protocol: 'vless-reality',
      server,
      serverPort: 443,
      auth: { uuid: randomUUID() },
      publicParams: {
        flow: 'xtls-rprx-vision',
        serverName,
        publicKey: randomBytes(32).toString('base64url'),
        shortId: randomBytes(4).toString('hex'),
      },
      ...session(),
    },
    {
      protocol: 'trojan',
      server,
      serverPort: 2053,
      auth: { password: password() },
      publicParams: { serverName, alpn: ['h2', 'http/1.1'] },
      ...session(),
    },
    {
      protocol: 'hysteria2',
      server,
      serverPort: 2083,
      auth: { password: password(), obfuscationPassword: password() },
      publicParams: { serverName, alpn: ['h3'], obfuscationType: 'salamander' },
      productionVisible: true,
      productionProof: { exitIps: [server] },
      ...session(),
    },
    {
      protocol: 'sk6-anytls',
      server: serverName,
      serverPort: 2087,
      auth: { password: password() },
      publicParams: { serverName },
      innerEndpoint: { server, serverPort: 8443 },
      ...session(),
    },
    {
      protocol: 'sk6-ws-cdn',
      server: cdn,
      serverPort: 443,
      publicParams: { host: cdn, serverName: cdn, path: '/ws' },
      ...session(),
    },
  ];
}

/** Ticket configuration, tickets, and the connections that they stand for. */
export function createTickets({ now }: World, devices: Devices, nodes: Nodes, memberships: Memberships) {
  /** What the app is told about tickets. Tests may change it; the version is 2 or 3. */
  const config = {
    connectTicketVersion: 3,
    refreshBeforeExpirySeconds: 120,
    nodesEndpoint: '/api/v1/member/nodes',
    ticketEndpoint: '/api/connection/ticket',
  };
  const issuedAt = new Map<Account, number[]>();
  let connections: Connection[] = [];

  /** Counts one more ticket, or tells how long the account must wait for it. */
  function countTicket(account: Account): number {
    const recent = (issuedAt.get(account) ?? []).filter((at) => at > now() - MINUTE);
    const [oldest] = recent;
    if (oldest !== undefined && recent.length >= MAX_TICKETS_PER_MINUTE) return oldest + MINUTE - now();
    issuedAt.set(account, [...recent, now()]);
    return 0;
  }

  function ticketFor(node: Node, connectionRef: string): JsonRecord {
    const expiresAt = now() + TICKET_LIFE_MS;
    const common = { connectionRef, connectTicketVersion: config.connectTicketVersion };
    if (config.connectTicketVersion === 2) {
      return {
        ...common,
        profile: { server: node.probeIp, serverPort: 8443 },
        profileSession: { token: newToken(), expired: expiresAt },
      };
    }
    const nodeConfigJson = nodeConfiguration(node);
    const { fallbackPriority } = nodeConfigJson;
    return { ...common, profiles: protocolProfiles(node, expiresAt), nodeConfigJson, fallbackPriority };
  }

  const routes: Routes = {
    'GET /api/v1/member/ticket-config': devices.member(() => success(config)),

    'POST /api/connection/ticket': devices.member(({ body }, device) => {
      if (body['deviceId'] !== device.deviceId) return refusal('DEVICE_NOT_AUTHORIZED');
      const node = nodes.list.find((one) => one.nodeId === body['nodeId']);
      if (!node) return refusal('NOT_FOUND');
      if (!memberships.isEntitled(memberships.of(device.account))) return refusal('NO_ENTITLEMENT');
      const waitSeconds = Math.ceil(countTicket(device.account) / SECOND);
      if (waitSeconds > 0) {
        const details = { reason: 'rate_limited', retryAfterSeconds: waitSeconds };
        return refusal('BACKEND_TEMPORARY_FAILURE', details, { 'retry-after': String(waitSeconds) });
      }
      const open = connections.filter((one) => one.device !== device && one.issuedAt > now() - TICKET_LIFE_MS);
      if (open.filter((one) => one.device.account === device.account).length >= MAX_CONNECTIONS) {
        return refusal('CONCURRENT_CONNECTION_LIMIT');
      }
      const connection = { device, nodeId: node.nodeId, connectionRef: newReference(), issuedAt: now() };
      connections = [...open, connection];
      return success(ticketFor(node, connection.connectionRef));
    }),

    'POST /api/connection/disconnect': devices.member(({ body }, device) => {
      const { connectionRef = null } = body;
      connections = connections.filter(
        (one) => one.device !== device || (connectionRef !== null && one.connectionRef !== connectionRef),
      );
      return success(null);
    }),
  };

  return {
    routes,
    config,
    /** The connections that the service believes to be open, newest last. */
    connections: (): readonly Connection[] => connections,
  };
}

export type Tickets = ReturnType<typeof createTickets>;
