import type { OpenTunnelTcp } from '@/platform/native-modules';
import { TUN_SELFCHECK_TARGETS } from '@/settings/tun-selfcheck';
import { sleep } from '@/utils/common/clock';
import { getNetInfoModule } from '@/utils/network-state';
import { inTcpTurn } from '@/utils/probes/tcp-turn';
import type { TunTcpSelfcheckReport } from '@/utils/tunnel/engine';
import { attemptTcp, type TcpOutcome } from './tcp-attempt';

/** From the open to the first pass and from each pass to the next, so that late timers do not crowd them together. */
const PASS_GAPS_MS = [3_000, 5_000, 7_000];
const ATTEMPT_MS = 5_000;

type Finding = Pick<TunTcpSelfcheckReport, 'verdict' | 'kinds' | 'aborted' | 'unavailable'>;

const UNKNOWN: Finding = { verdict: 'unknown', kinds: [], aborted: false, unavailable: false };
/** The build has no raw connections. */
export const UNAVAILABLE: Finding = { ...UNKNOWN, unavailable: true };

async function isNetworkConnected(): Promise<boolean> {
  try {
    return (await getNetInfoModule()?.fetch())?.isConnected === true;
  } catch {
    // Nobody can tell, so the failures prove nothing against the tunnel.
    return false;
  }
}

/**
 * Whether TCP gets through the fresh tunnel. "broken" makes the app rebuild the tunnel, so
 * it takes three passes without a single success and a network that is there all the time.
 */
export async function measureTunnel(openTcp: OpenTunnelTcp | null, signal: AbortSignal): Promise<Finding> {
  if (!openTcp) return UNAVAILABLE;
  let lastPassAt = Date.now();
  const aborted = new Promise<void>((resolve) => signal.addEventListener('abort', () => resolve()));
  const kinds: TcpOutcome[] = [];
  let isTelling = true;
  for (const gap of PASS_GAPS_MS) {
    const waitMs = lastPassAt + gap - Date.now();
    if (waitMs > 0) await Promise.race([sleep(waitMs), aborted]);
    if (signal.aborted) break;
    const outcomes = await inTcpTurn(openTcp, async () => {
      lastPassAt = Date.now();
      const targets = signal.aborted ? [] : TUN_SELFCHECK_TARGETS;
      return Promise.all(targets.map((target) => attemptTcp(openTcp, target, ATTEMPT_MS, signal)));
    });
    if (signal.aborted) break;
    kinds.push(...outcomes);
    if (outcomes.includes('ok')) return { ...UNKNOWN, verdict: 'ok', kinds };
    isTelling &&= !outcomes.includes('other') && (await isNetworkConnected());
  }
  if (signal.aborted) return { ...UNKNOWN, kinds, aborted: true };
  return { ...UNKNOWN, verdict: isTelling ? 'broken' : 'unknown', kinds };
}
