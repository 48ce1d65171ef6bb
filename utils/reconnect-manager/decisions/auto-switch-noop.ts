/*
 * Recognises a protocol switch that would change nothing and makes it known. The check compares
 * the wanted head and the disabled tags with the running pool, and names a strategy for what is
 * left. The event goes out as a marker and a log entry, and to the backend only for a known node.
 */
import { guarded } from '@/utils/common/guarded';
import type { ConnectivityEvent } from '@/utils/connectivity-reporter';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';

export const AUTO_PROTOCOL_SWITCH_ESCALATION_TAG = 'vless-fb';

type EscalationStrategy = 'force-vless-fb' | 'observability-only';

export type AutoSwitchNoopCheck =
  | { isNoop: false; reason: string }
  | { isNoop: true; reason: string; escalationStrategy: EscalationStrategy };

interface ProtocolSwitch {
  /** The pool's tags in their order. */
  currentPool: readonly string[];
  forceProtocol: string;
  disabledTags: readonly string[];
}

export interface AutoSwitchNoopContext extends ProtocolSwitch {
  nodeId: number | null;
  userId: number | null;
  originalReason: string;
  strategy: EscalationStrategy;
}

interface NoopEvent {
  ctx: AutoSwitchNoopContext;
  reportConnectivity?: (event: ConnectivityEvent) => void;
}

/**
 * The hyphen is part of the match: "vless-fb" and "vless-fb-w1" pass, "vless-fbx" does not.
 */
const isVlessFallbackTag = (tag: string) =>
  tag === AUTO_PROTOCOL_SWITCH_ESCALATION_TAG || tag.startsWith(`${AUTO_PROTOCOL_SWITCH_ESCALATION_TAG}-`);

/** Whether a switch would rebuild the very pool that runs, and what is left to try then. */
export function detectAutoProtocolSwitchNoop(wanted: ProtocolSwitch): AutoSwitchNoopCheck {
  const { currentPool, forceProtocol, disabledTags } = wanted;
  const [head] = currentPool;
  if (head === undefined) return { isNoop: false, reason: 'empty-pool-deferred-to-existing-guard' };
  const forced = `forceProtocol='${forceProtocol}'`;
  // Only the first place counts. With the forced tag further back, a switch would still change the
  // order.
  if (head !== forceProtocol) return { isNoop: false, reason: `${forced} not at pool head (head='${head}')` };
  // Tags that are already absent need no change. With the pool "reality", "sk6" and the disabled
  // tags "x", "sk6", only "sk6" is left, so the switch still has work to do.
  const present = disabledTags.filter((tag) => currentPool.includes(tag));
  if (present.length > 0) {
    return { isNoop: false, reason: `disabledTags still present in pool: ${JSON.stringify(present)}` };
  }
  return {
    isNoop: true,
    reason: `${forced} already first AND disabledTags=${JSON.stringify(disabledTags)} all absent from pool`,
    escalationStrategy: currentPool.some(isVlessFallbackTag) ? 'force-vless-fb' : 'observability-only',
  };
}

export function emitAutoProtocolSwitchNoopEvent({ ctx, reportConnectivity }: NoopEvent): void {
  fireMarker('phase16-autoprotocolswitch-noop-stuck', { ...ctx });
  logApp('warn', '[autoProtocolSwitch] upfront-noop detected', ctx);
  const { nodeId, forceProtocol: protocol, strategy } = ctx;
  // The marker and the log come before this check, so a switch without a usable node id is still
  // seen there.
  if (nodeId === null || nodeId <= 0) return;
  const errorCode = `auto_protocol_switch_noop:${strategy}`;
  guarded(() => reportConnectivity?.({ nodeId, eventType: 'outbound_ban', protocol, errorCode }));
}
