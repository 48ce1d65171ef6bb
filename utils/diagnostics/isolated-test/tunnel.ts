import { errorMessage } from '@/utils/common/check';
import { sleep } from '@/utils/common/clock';
import { logApp } from '@/utils/logger';
import { openMemberTunnel, type MemberOpenRoad } from '@/utils/member-connection/open';
import { vedo } from '@/utils/tunnel/engine';
import { runTunnelOp, TUNNEL_CLOSE_WAIT_MS } from '@/utils/tunnel/tunnel-op';
import { StepFailure, stepFailed, type TestSubject } from './failure';

const ISOLATED_TUNNEL_UP_TIMEOUT_MS = 8_000;
const ISOLATED_TUNNEL_POLL_MS = 250;
const CLOSE_TAG = 'diagnostic_isolated';
const ROAD: MemberOpenRoad = { origin: 'diagnostic', reapTag: CLOSE_TAG };

export async function initEngine(subject: TestSubject): Promise<void> {
  const wasInitialized = vedo().isInitialized();
  const data = { protocol: subject.protocol, wasInitialized, platform: 'android' };
  logApp('info', `[IsolatedTest] engine pre-init was_initialized=${wasInitialized}`, data);
  try {
    vedo().beginVpnConsentManualAttempt();
    if (!(await vedo().initAndroidOnce())) throw new Error('VEdo initAndroidOnce failed');
  } catch (error) {
    throw stepFailed('engine-init-failed', '[IsolatedTest] engine init failed', subject, error);
  }
}

interface Opening {
  profile: string;
  nodeName: string;
  isWanted: () => boolean;
  /** From here on the engine no longer runs what it ran before. */
  onLoading: () => void;
  onConnecting: () => void;
}

export async function openTunnel(subject: TestSubject, opening: Opening): Promise<void> {
  let isLoaded = false;
  try {
    const outcome = await openMemberTunnel(opening, ROAD, opening.isWanted, {
      onStep: (step) => (step === 'open' ? opening.onConnecting() : opening.onLoading()),
      onProfileSet: () => (isLoaded = true),
    });
    if (outcome === 'opened') return;
  } catch (error) {
    if (isLoaded) throw stepFailed('tunnel-open-failed', '[IsolatedTest] vedo.open() failed', subject, error);
    throw stepFailed('set-profile-failed', '[IsolatedTest] setProfile failed', subject, error);
  }
  throw stepFailed('tunnel-open-failed', '[IsolatedTest] open given up', subject, 'tunnel closed during the test');
}

/** Asks the engine until it says that the tunnel is up, or one of the words that end the wait. */
async function comesUp(lastWords: readonly string[] = []): Promise<boolean> {
  const deadline = Date.now() + ISOLATED_TUNNEL_UP_TIMEOUT_MS;
  while (Date.now() < deadline) {
    const status = (await vedo().getStatus()).toLowerCase();
    if (status === 'connected') return true;
    if (lastWords.includes(status)) return false;
    await sleep(ISOLATED_TUNNEL_POLL_MS);
  }
  return false;
}

/** Sites that are asked while the tunnel is still connecting would be reached past it. */
export async function waitForTunnelUp(subject: TestSubject): Promise<void> {
  if (await comesUp()) return;
  const timeoutMs = ISOLATED_TUNNEL_UP_TIMEOUT_MS;
  logApp('warn', '[IsolatedTest] tunnel-up timeout', { ...subject, timeoutMs });
  throw new StepFailure('tunnel-up-timeout', `timeout=${timeoutMs}ms`);
}

/** After a tunnel has ended the sites answer as well, and speak for no protocol. */
export async function requireTunnelStillUp(subject: TestSubject): Promise<void> {
  if (await comesUp(['disconnected', 'invalid', 'notinitialized'])) return;
  logApp('warn', '[IsolatedTest] tunnel lost while probing', subject);
  throw new StepFailure('probe-failed', 'tunnel lost during the test');
}

/** Closes the tunnel. Never rejects. */
export async function safeRestore(): Promise<{ ok: true } | { ok: false; detail: string }> {
  try {
    await runTunnelOp('close_terminal', () => vedo().close(CLOSE_TAG), { waitMs: TUNNEL_CLOSE_WAIT_MS });
    return { ok: true };
  } catch (error) {
    const detail = errorMessage(error);
    logApp('warn', '[IsolatedTest] restore close() failed', { detail, platform: 'android' });
    return { ok: false, detail };
  }
}
