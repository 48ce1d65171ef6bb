import { onAppStateChange } from '@/platform/app-state';
import { afterInteractions } from '@/platform/interactions';
import {
  getApiRouteVpnUp,
  setBuiltInHostsExhaustedHandler,
  setDynamicApiHydration,
  setDynamicApiOrigins,
} from '@/utils/backend/fetch';
import { isWithin } from '@/utils/common/clock';
import { logApp } from '@/utils/logger';
import { DYNAMIC_API_DOMAIN_CONFIG as CONFIG } from './config';
import { askMirrors } from './mirrors';
import { decipher, parsePayload } from './payload';
import { readPool, writePool, type DynamicOriginPool } from './stored-pool';
import { mostVoted } from './vote';

export type RefreshTrigger = 'startup' | 'foreground' | 'hosts_failed';
export type PublishedPlaintextHandler = (texts: readonly string[]) => void;

interface Refresh {
  trigger: RefreshTrigger;
  startedAt: number;
  done: Promise<void>;
  abort(): void;
}

interface PublishedOrigins {
  origins: readonly string[];
  sha8: string;
}

interface Decision {
  accepted: PublishedOrigins | null;
  report: { agreeCount: number; failReason?: string };
}

/** Keeps the API origins that the service publishes for networks that block the built-in ones. */
export class DynamicOrigins {
  private pool: DynamicOriginPool | null = null;
  private hydration: Promise<void> | null = null;
  /** The newest refresh. An older one that is still under way changes nothing. */
  private current: Refresh | null = null;
  private hostsFailedAt = 0;
  private armed = false;
  private plaintextHandler: PublishedPlaintextHandler | null = null;

  setPlaintextHandler(handler: PublishedPlaintextHandler): void {
    this.plaintextHandler = handler;
  }

  /** Starts the refreshes of this process; later calls do nothing. */
  async arm(): Promise<void> {
    if (this.armed) return;
    this.armed = true;
    setBuiltInHostsExhaustedHandler(() => this.refresh('hosts_failed', { force: true }));
    onAppStateChange((state) => {
      if (state === 'active') void this.refresh('foreground');
    });
    await this.hydrate();
    // The mirrors' texts need the cipher, which the first screen should not wait for.
    afterInteractions(() => void this.refresh('startup'));
  }

  hydrate(): Promise<void> {
    if (!this.hydration) {
      this.hydration = this.load();
      setDynamicApiHydration(this.hydration);
    }
    return this.hydration;
  }

  private async load(): Promise<void> {
    const stored = await readPool().catch(() => null); // Without a stored pool the first refresh brings one.
    if (!stored || this.pool) return;
    this.pool = stored;
    setDynamicApiOrigins(stored.origins);
    const { origins, checkedAt, sha8 } = stored;
    const ageMs = checkedAt > 0 ? Date.now() - checkedAt : null;
    logApp('info', 'dynamic_api_origins_hydrated', { originCount: origins.length, ageMs, sha8 });
  }

  /** Resolves when the refresh has ended, however it ended; undefined when none is due. */
  refresh(trigger: RefreshTrigger, { force = false } = {}): Promise<void> | undefined {
    if (this.current) {
      const { startedAt, done } = this.current;
      if (isWithin(CONFIG.fetchTimeoutMs * CONFIG.staleInFlightFactor, startedAt)) return done;
      this.giveUp(this.current);
    }
    if (trigger === 'hosts_failed') {
      if (isWithin(CONFIG.failureCooldownSeconds * 1000, this.hostsFailedAt)) return undefined;
      this.hostsFailedAt = Date.now();
    }
    if (!force && this.pool && isWithin(CONFIG.refreshIntervalMinutes * 60_000, this.pool.checkedAt)) return undefined;
    return this.start(trigger);
  }

  private giveUp(refresh: Refresh): void {
    if (refresh.trigger === 'hosts_failed') this.hostsFailedAt = 0;
    this.current = null;
    refresh.abort();
  }

  private start(trigger: RefreshTrigger): Promise<void> {
    const startedAt = Date.now();
    const vpnUpAtStart = getApiRouteVpnUp();
    const { answers, abort } = askMirrors();
    const refresh: Refresh = { trigger, startedAt, abort, done: Promise.resolve() };
    const run = async () => {
      const { texts, total, detail } = await answers;
      const decision = this.decide(texts, this.current !== refresh);
      const report = {
        trigger,
        ...decision.report,
        sourceOk: texts.length,
        sourceTotal: total,
        sourceDetail: detail,
        vpnUpAtStart,
        vpnUpAtEnd: getApiRouteVpnUp(),
        elapsedMs: Date.now() - startedAt,
      };
      if (!decision.accepted) return logApp('warn', 'dynamic_api_origins_refresh_skipped', report);
      await this.accept(decision.accepted, report);
    };
    refresh.done = run()
      .catch(() => undefined) // The pool in use stays.
      .finally(() => {
        if (this.current === refresh) this.current = null;
      });
    this.current = refresh;
    return refresh.done;
  }

  /** Hands the published texts on and finds the origins that most mirrors agree on. */
  private decide(texts: readonly string[], superseded: boolean): Decision {
    const published = texts.map(decipher).filter((text) => text !== null);
    if (!superseded) this.handOn(published.map(({ plaintext }) => plaintext));
    const lists = published.flatMap(({ plaintext, sha8 }) => {
      const origins = parsePayload(plaintext);
      return origins ? [{ origins, sha8 }] : [];
    });
    const winner = mostVoted(lists.map(({ origins }) => origins));
    const agreeCount = winner?.votes ?? 0;
    const refuse = (failReason: string): Decision => ({ accepted: null, report: { failReason, agreeCount } });
    if (superseded) return refuse('superseded');
    const accepted = lists.find(({ origins }) => origins === winner?.value);
    if (!accepted) return refuse(texts.length > 0 ? 'no_decodable_payload' : 'all_sources_unreachable');
    if (agreeCount < CONFIG.minAgreeingSources) return refuse('insufficient_agreement');
    return { accepted, report: { agreeCount } };
  }

  private handOn(plaintexts: readonly string[]): void {
    if (plaintexts.length === 0) return;
    try {
      this.plaintextHandler?.(plaintexts);
    } catch {
      // The API origins do not depend on what others make of the texts.
    }
  }

  private async accept({ origins, sha8 }: PublishedOrigins, report: object): Promise<void> {
    const checkedAt = Date.now();
    const before = this.pool;
    const changed = before?.sha8 !== sha8;
    const changedAt = before && !changed ? before.changedAt : checkedAt;
    this.pool = { origins, checkedAt, changedAt, sha8 };
    setDynamicApiOrigins(origins);
    logApp('info', 'dynamic_api_origins_refreshed', { ...report, originCount: origins.length, changed, sha8 });
    await writePool(this.pool).catch(() => undefined); // The next refresh stores it again.
  }
}
