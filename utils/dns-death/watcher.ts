import { sleepUnlessAborted } from '@/utils/common/deadline';
import { logApp } from '@/utils/logger';

export interface DnsHealth {
  /** The tunnel carries a request that needs no name. */
  rawIpOk: boolean;
  domainOk: boolean;
}

interface WatchedTunnel {
  /** Never rejects. */
  probe(signal: AbortSignal): Promise<DnsHealth>;
  /** False while the tunnel is known to be in trouble for another reason. */
  canBeJudged(): boolean;
}

interface Watch {
  tunnel: WatchedTunnel;
  ended: AbortController;
  failures: number;
  failedAt: number;
  observedAt: number;
  nextProbeAt: number;
  isChecking: boolean;
}

const FAILURE_THRESHOLD = 3;
const FAILURES_APART_MS = 90_000;
const CONFIRM_AFTER_MS = 5_000;
const QUIET_BEFORE_PROBE_MS = 120_000;
const PROBE_INTERVAL_MS = 135_000;

/** Notices a tunnel that carries traffic while no name resolves. Between `stop` and `start` it does nothing. */
export function createDnsDeathWatcher(recover: () => Promise<void>, random: () => number = Math.random) {
  let watch: Watch | null = null;

  /** Varied by up to half either way, so that the probes have no rhythm to be known by. */
  const oneIntervalAhead = () => Date.now() + PROBE_INTERVAL_MS * (0.5 + random());

  async function isDnsDead({ tunnel, ended: { signal } }: Watch): Promise<boolean> {
    const mayJudge = () => !signal.aborted && tunnel.canBeJudged();
    if (!mayJudge()) return false;
    const { rawIpOk, domainOk } = await tunnel.probe(signal);
    return rawIpOk && !domainOk && mayJudge();
  }

  async function isConfirmedDead(own: Watch): Promise<boolean> {
    if (!(await isDnsDead(own))) return false;
    await sleepUnlessAborted(CONFIRM_AFTER_MS, own.ended.signal);
    return isDnsDead(own);
  }

  async function check(own: Watch, origin: 'passive' | 'active'): Promise<void> {
    own.isChecking = true;
    if (await isConfirmedDead(own)) {
      logApp('warn', '[DnsDeathWatcher] the tunnel carries traffic, but no name resolves', { origin });
      await recover();
    }
    own.failures = 0;
    own.isChecking = false;
  }

  function stop(): void {
    watch?.ended.abort();
    watch = null;
  }

  return {
    stop,

    start(tunnel: WatchedTunnel): void {
      stop();
      const times = { failedAt: 0, observedAt: Date.now(), nextProbeAt: oneIntervalAhead() };
      watch = { tunnel, ended: new AbortController(), failures: 0, isChecking: false, ...times };
    },

    observeDnsResolveOutcome(resolved: boolean): void {
      if (!watch) return;
      const now = Date.now();
      watch.observedAt = now;
      if (resolved || now - watch.failedAt > FAILURES_APART_MS) watch.failures = 0;
      if (resolved) return;
      watch.failedAt = now;
      watch.failures += 1;
      if (watch.failures >= FAILURE_THRESHOLD && !watch.isChecking) void check(watch, 'passive');
    },

    /** The watcher has no timer of its own: when nothing was heard for long, a heartbeat makes it look. */
    onHeartbeatTick(): void {
      if (!watch || watch.isChecking) return;
      const now = Date.now();
      if (now - watch.observedAt < QUIET_BEFORE_PROBE_MS || now < watch.nextProbeAt) return;
      watch.nextProbeAt = oneIntervalAhead();
      void check(watch, 'active');
    },

    /** The silence of the background is no reason to look. */
    noteForegroundResume(): void {
      if (!watch) return;
      watch.observedAt = Date.now();
      watch.nextProbeAt = oneIntervalAhead();
    },
  };
}
