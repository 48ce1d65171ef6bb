import { errorMessage } from '@/utils/common/check';
import { wallTimeout } from '@/utils/common/deadline';
import { connectionManager } from '@/utils/connection-manager';
import { logApp } from '@/utils/logger';
import { reconnectManager } from '@/utils/reconnect-manager';
import { cancelRenewWake } from '@/utils/tunnel/timer-window';
import { runTunnelOp, safeStopVpn, TUNNEL_CLOSE_WAIT_MS } from '@/utils/tunnel/tunnel-op';

const NOTICE_TIMEOUT_MS = 3_000;

type DisconnectNotifier = (reason: string) => Promise<void>;

let running: Promise<void> | null = null;
let notifyMemberDisconnect: DisconnectNotifier | null = null;
const failureListeners = new Set<() => void>();

/** Hears when the close has failed: the tunnel may then still be up, and the member signed in. */
export function onSessionEndCloseFailed(listener: () => void): () => void {
  failureListeners.add(listener);
  return () => void failureListeners.delete(listener);
}

/** Filled at start with the call that tells the service of an ended member connection. */
export function setMemberDisconnectNotifier(notifier: DisconnectNotifier | null): void {
  notifyMemberDisconnect = notifier;
}

async function tellMemberService(reason: string): Promise<void> {
  try {
    const notice = notifyMemberDisconnect?.(`session_end:${reason}`);
    if (notice) await wallTimeout(notice, NOTICE_TIMEOUT_MS, 'vpn635-disconnect');
  } catch {
    // The notice logs its own outcome, and the member must not wait for the service.
  }
}

/** Before its first wait all is done that the next session could share. Never rejects. */
async function tellService(reason: string): Promise<void> {
  const told = tellMemberService(reason);
  const reported = connectionManager.disconnect().catch((error: unknown) => {
    logApp('error', '[SessionVpnGuard] backend disconnect failed', { reason, errorMessage: errorMessage(error) });
  });
  connectionManager.cleanup();
  await Promise.all([told, reported]);
}

async function stopTunnel(reason: string): Promise<void> {
  const result = await safeStopVpn('session_end', 'terminal_down');
  if (result.ok) return;
  logApp('error', '[SessionVpnGuard] native VPN stop not verified', { reason, result });
  throw new Error(`native VPN stop not verified after session end (${reason}): ${result.code}`);
}

/** Rejects when the tunnel cannot be shown to be down. */
async function closeTunnel(reason: string): Promise<void> {
  logApp('info', '[SessionVpnGuard] closing VPN for session end', { reason });
  reconnectManager.stop();
  cancelRenewWake('session_end');
  try {
    await runTunnelOp('close_terminal', () => stopTunnel(reason), { waitMs: TUNNEL_CLOSE_WAIT_MS });
  } catch (error) {
    failureListeners.forEach((listener) => listener());
    throw error;
  }
}

async function close(reason: string): Promise<void> {
  try {
    await closeTunnel(reason);
  } finally {
    // A tunnel that opens from now on may be the next session's, whose end needs a close of its own.
    running = null;
  }
  await tellService(reason);
}

/**
 * Closes the tunnel because the member's session ends, and tells the service afterwards.
 * Rejects when the tunnel cannot be shown to be down. Callers share one run until the tunnel is down.
 */
export function closeVpnForSessionEnd(reason: string): Promise<void> {
  running ??= close(reason);
  return running;
}

/**
 * The same for a tunnel that may have come up while its session was closing the last one. The next session may begin
 * at any moment, and its connection is not to be ended with this one: only the tunnel is waited for.
 */
export function closeLateTunnel(reason: string): Promise<void> {
  void tellService(reason);
  return closeTunnel(reason);
}
