import { randomBytes } from 'node:crypto';
import { z } from 'zod';
import type { TicketStub } from '@/platform/simulated/ticket';
import { CONNECTION_REF_PREFIX } from '@/settings/ticket';
import type { JsonRecord } from '@/utils/common/check';
import type { Account, Device, Devices } from './devices';
import { refusal, success, type Reply, type Routes, type ServiceRequest } from './exchange';
import type { Memberships } from './membership';
import { announcedVersion, NODES_PATH, WRONG_VERSION, type Node, type Nodes } from './nodes';
import { ticketContent } from './ticket-content';
import { MINUTE, SECOND, type World } from './world';

/** Not the app's default, so that only an app that follows the ticket configuration finds it. */
export const TICKET_PATH = '/api/v2/member/tickets';
export const TICKET_ROUTE = `POST ${TICKET_PATH}`;

const NEWEST_VERSION = '3';
const MAX_CONNECTIONS = 2;
const MAX_TICKETS_PER_MINUTE = 30;

/** A ticket that was given out. */
interface Connection extends TicketStub {
  device: Device;
  nodeId: number;
  connectionRef: string;
  /** As the app got it. */
  ticket: JsonRecord;
  isWithdrawn: boolean;
}

const ticketRequest = z.strictObject({
  deviceId: z.string(),
  nodeId: z.int().positive(),
  platform: z.literal('Android'),
});
const disconnectNotice = ticketRequest.extend({
  connectionRef: z.string().startsWith(CONNECTION_REF_PREFIX).optional(),
});

const newReference = () => CONNECTION_REF_PREFIX + randomBytes(24).toString('base64url');

/** Ticket configuration, tickets, and the connections that they stand for. */
export function createTickets({ now }: World, devices: Devices, nodes: Nodes, memberships: Memberships) {
  /** What the app is told about tickets. Tests may change it; the version is 2 or 3. */
  const config = {
    connectTicketVersion: 3,
    refreshBeforeExpirySeconds: 120,
    nodesEndpoint: NODES_PATH,
    ticketEndpoint: TICKET_PATH,
  };
  /** How tickets are given out from now on. Tests may change it. */
  const terms = {
    lifeMs: 30 * MINUTE,
    /** A device gets its last ticket again for as long as that lives and is for the node asked for. */
    sameTicket: false,
  };
  /** The nodes, by id, that turn every member away. */
  const denyingNodes = new Set<number>();
  const askedAt = new Map<Account, number[]>();
  const issued = new Map<string, Connection>();
  let connections: Connection[] = [];

  const isEntitled = ({ account }: Device) => memberships.isEntitled(memberships.of(account));

  /** Counts one more ticket, or tells how long the account must wait for it. */
  function countTicket(account: Account): number {
    const recent = (askedAt.get(account) ?? []).filter((at) => at > now() - MINUTE);
    const [oldest] = recent;
    if (oldest !== undefined && recent.length >= MAX_TICKETS_PER_MINUTE) return oldest + MINUTE - now();
    askedAt.set(account, [...recent, now()]);
    return 0;
  }

  function newConnection(device: Device, node: Node): Connection {
    const stub = { id: randomBytes(6).toString('hex'), expiresAt: now() + terms.lifeMs };
    const connectionRef = newReference();
    const { connectTicketVersion } = config;
    const content = ticketContent(connectTicketVersion, node, stub, terms.lifeMs);
    const ticket = { connectionRef, connectTicketVersion, ...content };
    const connection = { ...stub, device, nodeId: node.nodeId, connectionRef, ticket, isWithdrawn: false };
    issued.set(stub.id, connection);
    return connection;
  }

  function issue(request: ServiceRequest, device: Device): Reply {
    if (announcedVersion(request) !== String(config.connectTicketVersion)) return WRONG_VERSION;
    const asked = ticketRequest.safeParse(request.body).data;
    if (!asked) return refusal('VALIDATION_FAILED');
    if (asked.deviceId !== device.deviceId) return refusal('DEVICE_NOT_AUTHORIZED');
    const node = nodes.list.find(({ nodeId }) => nodeId === asked.nodeId);
    if (!node) return refusal('NOT_FOUND');
    if (!isEntitled(device)) return refusal('NO_ENTITLEMENT');
    const waitSeconds = Math.ceil(countTicket(device.account) / SECOND);
    if (waitSeconds > 0) {
      const details = { reason: 'rate_limited', retryAfterSeconds: waitSeconds };
      return refusal('BACKEND_TEMPORARY_FAILURE', details, { 'retry-after': String(waitSeconds) });
    }
    const living = connections.filter((one) => one.expiresAt > now());
    const others = living.filter((one) => one.device !== device);
    if (others.filter((one) => one.device.account === device.account).length >= MAX_CONNECTIONS) {
      return refusal('CONCURRENT_CONNECTION_LIMIT');
    }
    const last = living.find((one) => one.device === device && one.nodeId === node.nodeId);
    const connection = terms.sameTicket && last ? last : newConnection(device, node);
    connections = [...others, connection];
    return success(connection.ticket);
  }

  function disconnect({ body }: ServiceRequest, device: Device): Reply {
    const notice = disconnectNotice.safeParse(body).data;
    if (!notice) return refusal('VALIDATION_FAILED');
    if (notice.deviceId !== device.deviceId) return refusal('DEVICE_NOT_AUTHORIZED');
    const isMeant = ({ nodeId, connectionRef }: Connection) =>
      nodeId === notice.nodeId && connectionRef === (notice.connectionRef ?? connectionRef);
    connections = connections.filter((one) => one.device !== device || !isMeant(one));
    return success(null);
  }

  /** What a node asks before it lets a ticket's bearer through. A ticket of an earlier run of the service passes. */
  function isAdmitted(ticketId: string): boolean {
    const one = issued.get(ticketId);
    return !one || (!one.isWithdrawn && !denyingNodes.has(one.nodeId) && isEntitled(one.device));
  }

  const routes: Routes = {
    'GET /api/v1/member/ticket-config': devices.member((request) =>
      announcedVersion(request) === NEWEST_VERSION ? success(config) : WRONG_VERSION,
    ),
    [TICKET_ROUTE]: devices.member(issue),
    'POST /api/connection/disconnect': devices.member(disconnect),
  };

  return {
    routes,
    config,
    terms,
    denyingNodes,
    isAdmitted,
    answerAdmission: ({ path }: ServiceRequest): Reply => ({ status: 200, body: String(isAdmitted(path.slice(1))) }),
    /** The nodes turn away every ticket given out so far; a new one passes. */
    withdraw: () => issued.forEach((one) => void (one.isWithdrawn = true)),
    /** The connections that the service believes to be open, newest last. */
    connections: (): readonly Connection[] => connections,
  };
}
