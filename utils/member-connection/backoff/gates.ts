import { asRecord } from '@/utils/common/check';
import { isWithin } from '@/utils/common/clock';
import {
  isMemberPendingBackoffIntent,
  MEMBER_PENDING_BACKOFF_MIN_MS,
  resolveMemberPendingWait,
  type MemberBackoffKind,
  type MemberBackoffWait,
} from './wait';

interface Gate extends MemberBackoffWait {
  kind: MemberBackoffKind;
  untilMs: number;
  /** How often it was asked for and stayed closed. */
  blockedAttempts: number;
}

/** A closed gate as its callers see it. */
interface MemberGateState extends Omit<Gate, 'untilMs'> {
  remainMs: number;
}

export type MemberGateDecision =
  | { readonly blocked: false }
  | (MemberGateState & { blocked: true; nodeId: number | null });

export interface MemberRefusal {
  nodeId: number;
  kind: MemberBackoffKind;
  intent: string;
  /** Whether the member asked for this connect. */
  userStart: boolean;
  /** What the service said. */
  body: unknown;
  now: number;
}

interface MemberConnectWish {
  selectedNodeId: number | null;
  autoPickedNodeId: number | null;
  intent: string;
  now: number;
}

const OPEN: MemberGateDecision = Object.freeze({ blocked: false });

const gateFor = (kind: MemberBackoffKind, wait: MemberBackoffWait, now: number): Gate => ({
  ...wait,
  kind,
  untilMs: now + wait.waitMs,
  blockedAttempts: 0,
});

const stateOf = ({ untilMs, ...gate }: Gate, now: number): MemberGateState => ({
  ...gate,
  remainMs: Math.max(0, untilMs - now),
});

/** One with more time left than its wait is from before the phone's clock was set back. */
const isOver = ({ untilMs, waitMs }: Gate, now: number): boolean => !isWithin(waitMs, untilMs - waitMs, now);

/** Holds back connects that the service has just refused, so that it is not asked again at once. */
export function createMemberGates() {
  let ofAccount: Gate | null = null;
  const ofNodes = new Map<number, Gate>();

  /** With `count` false the question does not count as an attempt. */
  function decideMemberRateLimitGate(now: number, { count = true }: { count?: boolean } = {}): MemberGateDecision {
    if (ofAccount && isOver(ofAccount, now)) ofAccount = null;
    if (!ofAccount) return OPEN;
    if (count) ofAccount.blockedAttempts += 1;
    return { blocked: true, nodeId: null, ...stateOf(ofAccount, now) };
  }

  return {
    decideMemberRateLimitGate,

    /** Returns the wait, or null when the refusal holds nobody back. */
    noteMemberPendingBackoff(refusal: MemberRefusal): MemberBackoffWait | null {
      const { nodeId, kind, intent, userStart, body, now } = refusal;
      const wait = resolveMemberPendingWait(body);
      if (kind === 'rate_limited') {
        if (asRecord(body)?.['reason'] !== 'rate_limited') return null;
        if (wait.waitSource === 'default') wait.waitMs = MEMBER_PENDING_BACKOFF_MIN_MS;
        ofAccount = gateFor(kind, wait, now);
        return wait;
      }
      if (!userStart || !isMemberPendingBackoffIntent(intent) || !(nodeId > 0)) return null;
      ofNodes.set(nodeId, gateFor(kind, wait, now));
      return wait;
    },

    /** Whether a connect may begin, to the selected node or else to the one that was picked. */
    decideMemberPendingGate(wish: MemberConnectWish): MemberGateDecision {
      const { selectedNodeId, autoPickedNodeId, intent, now } = wish;
      const nodeId = selectedNodeId ?? autoPickedNodeId;
      const account = decideMemberRateLimitGate(now);
      if (account.blocked) return { ...account, nodeId };
      const gate = nodeId === null ? undefined : ofNodes.get(nodeId);
      if (nodeId === null || !gate || !isMemberPendingBackoffIntent(intent, gate.kind)) return OPEN;
      if (isOver(gate, now)) {
        ofNodes.delete(nodeId);
        return OPEN;
      }
      gate.blockedAttempts += 1;
      return { blocked: true, nodeId, ...stateOf(gate, now) };
    },

    /** Lets the member try the node all the same. Returns what held it back; null when nothing did. */
    overrideMemberPendingBackoff(nodeId: number, now: number): MemberGateState | null {
      const gate = ofNodes.get(nodeId);
      ofNodes.delete(nodeId);
      return gate ? stateOf(gate, now) : null;
    },

    resetMemberPendingBackoff(): void {
      ofAccount = null;
      ofNodes.clear();
    },
  };
}

export const {
  noteMemberPendingBackoff,
  decideMemberRateLimitGate,
  decideMemberPendingGate,
  overrideMemberPendingBackoff,
  resetMemberPendingBackoff,
} = createMemberGates();
