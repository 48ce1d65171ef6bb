import { SK6_OUTBOUND_TYPE } from '@/settings/engine';
import { BRAND_FEATURES } from '@/utils/brand';
import { asTrimmedText, type JsonRecord } from '@/utils/common/check';
import { systemClock, type Clock } from '@/utils/common/clock';
import { setConnectionLane } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { getMemberNodes } from '@/utils/member-api';
import { memberConnectGen, noteMemberConnectStart } from '@/utils/member-connection/session';
import { takeLivestreamSnapshotForProfile } from '@/utils/routing/content-reach';
import type { RoutingMode } from '@/utils/routing/mode';
import { vedo } from '@/utils/tunnel/engine';
import { callAsMember, dataOf, refusalOf } from './call';
import { chooseNode, type MemberConnectTarget } from './choose-node';
import { MemberConnectError, withMemberBoRetryHint } from './error';
import { sitOutRateLimit } from './gate';
import { lineOfTicket, type TicketLine } from './line';
import { readMemberNodes } from './nodes';
import { readTicketTerms, type TicketTerms } from './terms';
import { obtainTicket } from './ticket';

const NAMELESS_NODE = '会员节点';

interface MemberBuildOptions {
  /** Fails at once while the service wants to be left alone. */
  noWait?: boolean;
  /** The member asked for this connect. */
  userStart?: boolean;
}

export interface BuiltMemberProfile {
  /** For the engine, as it is. */
  profile: string;
  nodeName: string;
  /** The node of the ticket, which may be another one than was asked for. */
  nodeId: number;
  ticket: JsonRecord;
  /** Null when the ticket names no time to come. */
  ticketExpiresAt: number | null;
  routingMode: RoutingMode;
  /** How long before its end the ticket is to be renewed. */
  refreshBeforeMs: number;
}

async function findNode(terms: TicketTerms, target: MemberConnectTarget, attempt: string | null) {
  const reply = await callAsMember((token) => getMemberNodes(token, terms.nodesEndpoint, terms.version));
  const data = dataOf(reply);
  if (!data) throw withMemberBoRetryHint(refusalOf(reply, 'MEMBER_NODES_FAILED', 'NODES'), reply.data);
  const { nodes, ticketEndpoint } = readMemberNodes(data);
  const node = chooseNode(nodes, target, attempt);
  if (!node) throw new MemberConnectError('NO_MEMBER_NODE', reply.httpStatus);
  return { node, endpoint: ticketEndpoint ?? terms.ticketEndpoint };
}

function buildEngineProfile({ server, port, token, nodeConfigJson }: TicketLine, mode: RoutingMode): Promise<string> {
  const smart = () => ({ mode: 'smart' as const, liveSuffixes: takeLivestreamSnapshotForProfile().hosts });
  return vedo().buildNodeProfile({
    lineIP: server,
    port,
    token,
    nodeConfigJson,
    nodeType: SK6_OUTBOUND_TYPE,
    vlessWorkers: [],
    overridePreferredIPs: [],
    connectionMode: mode === 'smart' ? smart() : null,
  });
}

/** Turns a member's wish to connect into a profile for the engine. It never touches the tunnel. */
export function createMemberConnect(clock: Clock = systemClock) {
  let onTicketIssued: (() => void) | null = null;

  function tellObserver(): void {
    try {
      onTicketIssued?.();
    } catch {
      // The profile is good whatever becomes of its observer.
    }
  }

  return {
    /** Called after every build; null takes the observer away. */
    setMemberTicketIssuedObserver(observer: (() => void) | null): void {
      onTicketIssued = observer;
    },

    /** Rejects with a `MemberConnectError`, or with the engine's own error when that cannot build the profile. */
    async buildMemberProfile(
      target: MemberConnectTarget,
      { noWait = false, userStart = false }: MemberBuildOptions = {},
      wantedMode: RoutingMode,
      { attempt = null }: { attempt?: string | null } = {},
    ): Promise<BuiltMemberProfile> {
      // Even a connect that has to fail at once is newer than the one before, and ends its retries.
      const closesAtStart = noteMemberConnectStart();
      const gen = memberConnectGen();
      await sitOutRateLimit(target.intent, noWait, clock);

      const terms = await readTicketTerms();
      const { version, refreshBeforeMs, marginSource } = terms;
      const { node, endpoint } = await findNode(terms, target, attempt);
      const { nodeId, displayName, region } = node;
      const order = { target, nodeId, endpoint, version, userStart, closesAtStart, gen };
      const { ticket, httpStatus } = await obtainTicket(order, clock);
      const line = lineOfTicket(ticket, version, httpStatus);

      setConnectionLane(`member-v${version}`);
      const routingMode = BRAND_FEATURES.connectionMode ? wantedMode : 'global';
      const profile = await buildEngineProfile(line, routingMode);
      const margin = { renewMarginMs: refreshBeforeMs, marginSource };
      logApp('info', 'member 連線 profile 已組成', { nodeId, region, ...margin, routingMode });
      tellObserver();
      return {
        profile,
        nodeName: asTrimmedText(displayName) ?? asTrimmedText(region) ?? NAMELESS_NODE,
        nodeId,
        ticket,
        ticketExpiresAt: line.expiresAt,
        routingMode,
        refreshBeforeMs,
      };
    },
  };
}

export const { buildMemberProfile, setMemberTicketIssuedObserver } = createMemberConnect();
