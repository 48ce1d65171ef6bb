/*
 * Assembles the areas of the service for one world, seeds them with a member, and puts their
 * routes behind a single answer function. A request passes the header check first, then the
 * router, and ends as NOT_FOUND if neither replies. The areas are also returned as state, so that
 * callers can change them without going through a route.
 */
import { createAccounts } from './accounts';
import { createAnnouncements } from './announcements';
import { createSignedIn } from './callers';
import { createClientConfig } from './client-config';
import { createCodes } from './codes';
import { refuseWrongHeaders } from './common-headers';
import { createDevices } from './devices';
import { createDiscovery } from './discovery';
import { refusal, type Reply, type ServiceRequest } from './exchange';
import { createMailbox } from './mailbox';
import { createMemberships } from './membership';
import { createNodes } from './nodes';
import { createPlainLane } from './plain';
import { createPublished } from './published';
import { createReports } from './reports';
import { createRouter } from './router';
import { createSignedUrls } from './signed-urls';
import { createShop } from './shop';
import { createTickets } from './tickets';
import { DAY, HOUR, type World } from './world';

/** The member that every service starts with. */
export const SEEDED_MEMBER = { username: 'member', password: 'member2026', email: 'member@veltrane.test' } as const;

const MANIFEST_SCHEMA_VERSION = '2026-01-15.1';
const GB = 1_000_000_000;

/**
 * The areas built as constants come first because later ones take them as arguments. All of them
 * must share the same instances: a second set of devices, for example, would not know the sessions
 * of the first.
 */
function createAreas(world: World) {
  const mailbox = createMailbox(world);
  const devices = createDevices(world);
  const memberships = createMemberships(world, devices);
  const nodes = createNodes(world, devices, memberships);
  const plain = createPlainLane(world);
  const signedIn = createSignedIn(devices, plain);
  return {
    plain,
    mailbox,
    devices,
    nodes,
    memberships,
    accounts: createAccounts(devices, mailbox),
    tickets: createTickets(world, devices, nodes, memberships),
    codes: createCodes(world, devices, memberships),
    shop: createShop(world, devices, memberships),
    announcements: createAnnouncements(world, devices),
    reports: createReports(signedIn),
    clientConfig: createClientConfig(plain.nodes),
    signedUrls: createSignedUrls(world, signedIn),
    discovery: createDiscovery(world, signedIn, nodes, plain.nodes),
    published: createPublished(),
  };
}

/**
 * Derived from what is built, so a new area shows up here by itself.
 */
export type ServiceState = ReturnType<typeof createAreas>;

/** Gives the service a member with a running plan, some traffic used, and devices of his own. */
function seed({ accounts, codes, devices, memberships }: ServiceState, now: number): void {
  // The devices and the plan hang on this account object, so it has to exist first.
  const member = accounts.add({ ...SEEDED_MEMBER, tierName: '高级会员' });
  devices.add(member, {
    deviceId: 'lt:5b0c6f0e-6a51-4c6e-9d5b-3f1f6f0f7a11',
    displayName: '客厅平板',
    appVersion: '1.0.0',
    lastSeenAt: now - 5 * HOUR,
  });
  // A revoked device takes up no place: with one active device seeded, two more can sign in before
  // the limit of three is reached.
  devices.add(member, {
    deviceId: 'lt:0d9a3c52-1e0b-4b0e-8a52-7c1d2f9e4b22',
    displayName: '旧手机',
    lastSeenAt: now - 40 * DAY,
    status: 'revoked',
  });
  memberships.extend(member, 90, { sourceType: 'MANUAL' });
  // Decimal gigabytes, so this is 42,500,000,000 bytes.
  memberships.of(member).usedBytes = 42.5 * GB;
  // Leaves 300 of the 1024 MB used. As the record carries the code, this member gets REDEEM_LIMIT
  // when redeeming FREE1G.
  codes.addTraffic(member, 'FREE1G', 300);
}

/** The service's own backend: all its areas behind one set of paths. */
export function createBackend(world: World) {
  const state = createAreas(world);
  seed(state, world.now());
  // Areas without routes are passed over. When the routes are merged, a path given twice goes to
  // the later area without any error, so the keys must differ between areas.
  const areas = Object.values(state).flatMap((area) => ('routes' in area ? [area.routes] : []));
  const route = createRouter(Object.assign({}, ...areas));

  async function answer(request: ServiceRequest): Promise<Reply> {
    // Each step runs only if the one before gave null or undefined. Wrong headers are therefore
    // refused before any handler can change state.
    const reply = refuseWrongHeaders(request, state.plain.routes) ?? (await route(request)) ?? refusal('NOT_FOUND');
    return { ...reply, headers: { 'x-manifest-schema-version': MANIFEST_SCHEMA_VERSION, ...reply.headers } };
  }

  return { state, answer };
}
