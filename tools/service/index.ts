import { DEVELOPMENT_ORIGINS } from '@/settings/development';
import { createAccounts } from './accounts';
import { createDevices } from './devices';
import { refusal, type Reply, type Routes, type ServiceRequest } from './exchange';
import { createFaults, isMeant, type TransportFault } from './faults';
import { createMailbox } from './mailbox';
import { answerProbe, createNodes } from './nodes';
import { listen } from './server';
import { createTickets } from './tickets';
import { DAY, HOUR, type World } from './world';

/** The member that every service starts with. */
export const SEEDED_MEMBER = { username: 'member', password: 'member2026', email: 'member@veltrane.test' } as const;

const MANIFEST_SCHEMA_VERSION = '2026-01-15.1';
const REQUESTS_KEPT = 1000;

export interface ServiceOptions {
  /** 0 takes any free port. */
  port?: number;
  log?: (line: string) => void;
}

type Route = (request: ServiceRequest) => Promise<Reply> | Reply | null;

/** Finds the handler for a request; the parts that its path leaves open become its parameters. */
function createRouter(routes: Routes): Route {
  const table = Object.entries(routes).map(([name, handle]) => {
    const [method, path = ''] = name.split(' ');
    return { method, handle, pattern: new RegExp(`^${path.replace(/:(\w+)/g, '(?<$1>[^/]+)')}$`) };
  });
  return (request) => {
    for (const { method, handle, pattern } of table) {
      const match = method === request.method ? pattern.exec(request.path) : null;
      if (!match) continue;
      const params = Object.entries(match.groups ?? {}).map(([name, text]) => [name, decodeURIComponent(text)]);
      return handle({ ...request, params: Object.fromEntries(params) as Record<string, string> });
    }
    return null;
  };
}

export async function startService({ port = 0, log = () => undefined }: ServiceOptions = {}) {
  let clockShift = 0;
  const world: World = { now: () => Date.now() + clockShift, log };
  const faults = createFaults();
  const requests: ServiceRequest[] = [];

  const mailbox = createMailbox(world);
  const devices = createDevices(world);
  const accounts = createAccounts(devices, mailbox);
  const nodes = createNodes(devices);
  const tickets = createTickets(world, devices, nodes);

  const member = accounts.add({ ...SEEDED_MEMBER, tierName: '高级会员' });
  devices.add(member, {
    deviceId: 'lt:5b0c6f0e-6a51-4c6e-9d5b-3f1f6f0f7a11',
    displayName: '客厅平板',
    appVersion: '1.0.0',
    lastSeenAt: world.now() - 5 * HOUR,
  });
  devices.add(member, {
    deviceId: 'lt:0d9a3c52-1e0b-4b0e-8a52-7c1d2f9e4b22',
    displayName: '旧手机',
    lastSeenAt: world.now() - 40 * DAY,
    status: 'revoked',
  });

  const backend = createRouter({ ...accounts.routes, ...devices.routes, ...nodes.routes, ...tickets.routes });
  const backendHosts = new Set(DEVELOPMENT_ORIGINS.map((origin) => new URL(origin).hostname));

  async function answer(request: ServiceRequest): Promise<Reply | TransportFault> {
    if (!backendHosts.has(request.host)) return (await answerProbe(request.host)) ?? 'dns';
    const reply = (await backend(request)) ?? refusal('NOT_FOUND');
    return { ...reply, headers: { 'x-manifest-schema-version': MANIFEST_SCHEMA_VERSION, ...reply.headers } };
  }

  const server = await listen(port, async (request) => {
    requests.push(request);
    if (requests.length > REQUESTS_KEPT) requests.shift();
    return (await faults.strike(request)) ?? answer(request);
  });

  return {
    ...server,
    faults,
    state: { accounts, devices, mailbox, nodes, tickets },
    /** The requests that came in, oldest first, by "POST /path", "/path" or "https://host". */
    requests: (where: string) => requests.filter((request) => isMeant(where, request)),
    /** Moves the service's clock forward: codes, tokens and tickets grow old. */
    passTime: (ms: number) => void (clockShift += ms),
  };
}

export type LocalService = Awaited<ReturnType<typeof startService>>;
