import type { TunTcpSelfcheckReport } from '@/utils/tunnel/engine';

export const VPN413_HEAL_CONFIG = {
  maxConsecutive: 2,
  maxPerHourGlobal: 4,
  globalWindowMs: 3_600_000,
  backoffMs: 4_000,
  terminalReportDelayMs: 5_000,
} as const;

/** New tunnels did not help. */
export const VPN413_UNHEALED = 'VPN413_UNHEALED';

export const VPN413_UNHEALED_TOAST = '连接异常，已断开，请重新连接';

export interface Vpn413Session {
  /** The attempt of the connect that began it. */
  id: string | null;
  /** Heals begun so far, and those since the last clean self-check. */
  healSeq: number;
  consecutive: number;
  terminal: boolean;
}

type Vpn413Check = Pick<
  TunTcpSelfcheckReport,
  'verdict' | 'aborted' | 'unavailable' | 'origin' | 'openSeq' | 'latestOpenSeq' | 'loadSeq' | 'latestLoadSeq'
>;

export interface Vpn413HealInput extends Vpn413Check {
  appState: string;
  isVpnConnected: boolean;
  terminalClosePending: boolean;
  inFlight: { memberSwitch: boolean; memberReconnect: boolean; heal: boolean; busy: boolean };
  sessionTerminal: boolean;
  consecutiveHealCount: number;
  globalHealCount: number;
  /** Null while the service does not ask to be left alone. */
  rateLimitRemainMs: number | null;
}

type Action = 'skip' | 'defer' | 'terminal' | 'heal';

/** The first rule that applies decides. */
const RULES: readonly [Action, reason: string, applies: (input: Vpn413HealInput) => boolean][] = [
  ['skip', 'diagnostic_test', (input) => input.origin === 'diagnostic'],
  ['skip', 'superseded', (input) => input.openSeq !== input.latestOpenSeq],
  ['skip', 'stale_load', (input) => input.loadSeq !== input.latestLoadSeq],
  ['skip', 'aborted', (input) => input.aborted],
  ['skip', 'unavailable', (input) => input.unavailable],
  ['skip', 'verdict_ok', (input) => input.verdict === 'ok'],
  ['skip', 'verdict_unknown', (input) => input.verdict !== 'broken'],
  ['skip', 'session_terminal', (input) => input.sessionTerminal],
  ['skip', 'terminal_close_pending', (input) => input.terminalClosePending],
  ['defer', 'ui_not_connected', (input) => !input.isVpnConnected],
  ['defer', 'not_foreground', (input) => input.appState !== 'active'],
  ['defer', 'in_flight_heal', (input) => input.inFlight.heal],
  ['defer', 'in_flight_switch', (input) => input.inFlight.memberSwitch],
  ['defer', 'in_flight_reconnect', (input) => input.inFlight.memberReconnect],
  ['defer', 'in_flight_busy', (input) => input.inFlight.busy],
  ['terminal', 'consecutive_limit', (input) => input.consecutiveHealCount >= VPN413_HEAL_CONFIG.maxConsecutive],
  ['terminal', 'global_limit', (input) => input.globalHealCount >= VPN413_HEAL_CONFIG.maxPerHourGlobal],
  ['defer', 'rate_limited', (input) => (input.rateLimitRemainMs ?? 0) > 0],
];

export function decideVpn413Heal(input: Vpn413HealInput): { action: Action; reason: string } {
  for (const [action, reason, applies] of RULES) {
    if (applies(input)) return { action, reason };
  }
  return { action: 'heal', reason: 'broken' };
}

/** A heal that did not help is not repeated at once. */
export const vpn413HealDelayMs = (origin: string | null): number =>
  origin === 'self_heal' ? VPN413_HEAL_CONFIG.backoffMs : 0;

/** Whether the check is about the tunnel and the profile of now. */
export const isCurrentCheck = (check: Vpn413Check): boolean =>
  check.openSeq === check.latestOpenSeq && check.loadSeq === check.latestLoadSeq;

export function noteVpn413SelfcheckResult(session: Vpn413Session, check: Vpn413Check): void {
  if (check.verdict === 'ok' && !check.aborted && !check.unavailable && isCurrentCheck(check)) session.consecutive = 0;
}

/** When heals began. It belongs to the process, so that neither a new session nor a new screen lifts the limit. */
let ledger: readonly number[] = [];

export function countVpn413GlobalHealStarts(now: number): number {
  ledger = ledger.filter((startedAt) => now - startedAt < VPN413_HEAL_CONFIG.globalWindowMs);
  return ledger.length;
}

export function noteVpn413HealAttempt(session: Vpn413Session, now: number): number {
  ledger = [...ledger, now];
  session.consecutive += 1;
  return session.consecutive;
}
