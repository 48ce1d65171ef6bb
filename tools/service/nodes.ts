import { wait } from './delivery';
import type { Devices } from './devices';
import { refusal, success, type Reply, type Routes, type ServiceRequest } from './exchange';
import type { Memberships } from './membership';
import type { World } from './world';

/** Not the app's default, so that only an app that follows the ticket configuration finds it. */
export const NODES_PATH = '/api/v2/member/node-list';
export const NODES_ROUTE = `GET ${NODES_PATH}`;

export interface Node {
  nodeId: number;
  displayName: string;
  region: string;
  health: string;
  probeIp: string;
  probePort: number;
}

/** Each node's name, region and distance in milliseconds. */
const PLACES: readonly (readonly [name: string, region: string, distanceMs: number, health?: string])[] = [
  ['香港 01', '香港', 12],
  ['香港 02', '香港', 18],
  ['日本 01', '东京', 35],
  ['日本 02', '大阪', 42],
  ['新加坡 01', '新加坡', 30],
  ['台湾 01', '台北', 24],
  ['韩国 01', '首尔', 40],
  ['美国 01', '洛杉矶', 130],
  ['美国 02', '西雅图', 145, 'maintenance'],
  ['英国 01', '伦敦', 180],
  ['澳大利亚 01', '悉尼', 120],
  ['泰国 01', '曼谷', 60],
  ['越南 01', '胡志明', 55],
  ['德国 01', '法兰克福', 170],
];

const addressOf = (place: number) => `203.0.113.${11 + place}`;

function seedNodes(): Node[] {
  return PLACES.map(([displayName, region, , health = 'healthy'], at) => ({
    nodeId: 101 + at,
    displayName,
    region,
    health,
    probeIp: addressOf(at),
    probePort: 8443,
  }));
}

/** Plays the nodes' own addresses: a probe is answered after the node's distance. */
async function answerProbe(host: string, setTimer: World['setTimer']): Promise<Reply | null> {
  const place = PLACES.find((_, at) => addressOf(at) === host);
  if (!place) return null;
  await wait(place[2], setTimer);
  return { status: 204 };
}

/** The ticket version that the app says it speaks. */
export const announcedVersion = ({ header }: ServiceRequest) => header('x-member-ticket-version');

export const WRONG_VERSION = refusal('VALIDATION_FAILED', { header: 'x-member-ticket-version' });

/** The member's servers, in the order in which the backend names them. */
export function createNodes({ setTimer }: World, devices: Devices, memberships: Memberships) {
  /** Tests may change the nodes, or empty the list. */
  const list = seedNodes();
  const routes: Routes = {
    [NODES_ROUTE]: devices.member((request, { account }) => {
      if (!['2', '3'].includes(announcedVersion(request) ?? '')) return WRONG_VERSION;
      if (!memberships.isEntitled(memberships.of(account))) return refusal('NO_ENTITLEMENT');
      return success({ version: '1', nodes: list });
    }),
  };

  return { routes, list, answerProbe: (host: string) => answerProbe(host, setTimer) };
}

export type Nodes = ReturnType<typeof createNodes>;
