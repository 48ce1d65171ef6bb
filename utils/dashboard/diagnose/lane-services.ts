import { guarded } from '@/utils/common/guarded';
import type { ProtocolSwitchWish } from '@/utils/protocol-switch';
import type { NodeProfileInput } from '@/utils/tunnel/engine';

interface ForceHint {
  forceProtocol: string;
  disabledTags: readonly string[];
}

type PreferredIps = NodeProfileInput['overridePreferredIPs'];
type Worker = { ip: string; port: number; config: string | null };

/** What brands without member sign-in bring to the diagnosis. A member's tunnel has no supervisor to ask. */
export interface LaneServices {
  requestUrltestReevaluate(reason: string): void;
  triggerAutoProtocolSwitch(
    wish: ProtocolSwitchWish,
  ): Promise<{ fired: true; hint: ForceHint } | { fired: false; skippedReason: string }>;
  reemitProfileAndReload(
    order: ForceHint & { reason: string },
  ): Promise<{ applied: boolean; reason?: string; newBytes?: number; oldBytes?: number }>;

  /** For a token that does not name its user. */
  getUserId(): Promise<number | null>;
  getPreferredIPs(): PreferredIps;
  /** The profile-session token of a ticket that records no connection and starts no heartbeat. */
  issueDiagnosticTicket(userId: number, nodeId: number): Promise<string>;
  buildVlessPoolProfile(workers: readonly Worker[], preferredIps: PreferredIps): Promise<string>;
}

/** Asks the supervisor, where there is one, to test the legs again. Whatever becomes of that, the diagnosis goes on. */
export function askForNewLegTest(lane: LaneServices | undefined, reason: string): void {
  guarded(() => lane?.requestUrltestReevaluate(reason));
}
