/*
 * Learns which official web sites the service publishes and chooses the one to open. The mirrors'
 * texts are parsed, validated and put to a vote; an accepted list replaces the one in memory and
 * is stored for later runs, while a refused one changes only the reason. Opening probes the sites
 * if there is more than one and remembers the winner for half an hour. As long as no list is
 * known, the caller's built-in address is used.
 */
import { keyValue } from '@/platform/key-value';
import { mostVoted, setPublishedPlaintextHandler } from '@/utils/backend/dynamic-origins';
import { asList, asRecord, parseJson } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { probeWebsiteUrl, probeWebsiteUrls, type WebsiteProbe } from './probe';
import { validateWebsiteUrls } from './validate';

const KEY = 'websiteUrls:list:v1';
const WEBSITE_PROBE_CACHE_MS = 30 * 60_000;

export interface WebsitePick {
  url: string;
  source: 'builtin' | 'cache' | 'fetched';
  /** Outcome of the latest vote. */
  reason: string;
  /**
   * At least 1, as an empty list stands for the built-in site.
   */
  count: number;
}

type ProbeOutcome = 'single' | 'cached' | 'ok' | 'all_unreachable';

/** The official web sites that the service publishes, and which of them opens. */
export class WebsiteUrls {
  /**
   * In order of preference. The array is replaced as a whole, not changed in place.
   */
  private urls: readonly string[] = [];
  private source: WebsitePick['source'] = 'builtin';
  /**
   * Loading a stored list leaves this as it is, so a pick from "cache" can still say
   * "not_fetched".
   */
  private invalidReason = 'not_fetched';
  private hydration: Promise<void> | null = null;
  private armed = false;
  /**
   * The key is the joined list, so an index is used only with the list it was found in.
   */
  private remembered: { key: string; index: number; at: number } | null = null;

  /** Listens to the published texts from now on; later calls do nothing. */
  arm(): void {
    if (this.armed) return;
    this.armed = true;
    setPublishedPlaintextHandler((texts) => this.ingestPublishedPlaintexts(texts));
    void this.hydrateWebsiteUrls();
  }

  /**
   * Keeping the promise makes all calls share one read of the store, even if that read failed.
   */
  hydrateWebsiteUrls(): Promise<void> {
    // Without a stored list the built-in site is opened.
    this.hydration ??= this.load().catch(() => undefined);
    return this.hydration;
  }

  private async load(): Promise<void> {
    const check = validateWebsiteUrls(parseJson((await keyValue.get(KEY)) ?? ''));
    // Checked after the read, because a vote may have been accepted meanwhile and its list is
    // newer.
    if (!check.ok || this.source === 'fetched') return;
    this.urls = check.urls;
    this.source = 'cache';
  }

  /** Takes what the mirrors published, one text a mirror. */
  ingestPublishedPlaintexts(texts: readonly string[]): void {
    // Mirrors with unreadable texts cast no vote but still count towards the number of mirrors.
    const payloads = texts.map(parseJson).filter((payload) => payload !== null);
    const candidates = payloads.map((payload) => asRecord(payload)?.['websiteUrls']);
    this.ingestWebsiteUrlCandidates(candidates, texts.length - payloads.length);
  }

  /** Accepts the list that two mirrors agree on, or that no mirror contradicts. */
  ingestWebsiteUrlCandidates(candidates: readonly unknown[], mirrorsWithoutJson = 0): void {
    const mirrorCount = candidates.length + mirrorsWithoutJson;
    if (mirrorCount === 0) return;
    // Counts the different candidates as published, valid or not; a missing list is a version too.
    const versions = new Set(candidates.map((candidate) => JSON.stringify(candidate))).size;
    const checks = candidates.map(validateWebsiteUrls);
    const best = mostVoted(checks.flatMap((check) => (check.ok ? [check.urls] : [])));
    // Two equal lists out of three are enough. A single vote wins only if there is just one
    // mirror: beside a broken one it is 1 of 2 and is refused.
    const accepted = best !== null && (best.votes >= 2 || best.votes === mirrorCount);
    if (accepted) {
      this.urls = best.value;
      this.source = 'fetched';
      this.invalidReason = 'none';
      void keyValue.set(KEY, JSON.stringify(best.value)).catch(() => undefined); // The next vote stores it again.
    } else {
      const [first] = checks;
      // Matters only when no list was valid, so a first candidate, if there is one, has a reason
      // to give.
      const refusal = first && !first.ok ? first.reason : 'no_json';
      this.invalidReason = best ? 'single_vote_disputed' : refusal;
    }
    const [firstCandidate] = candidates;
    const list = best?.value ?? asList(firstCandidate);
    // For the mismatch, all unreadable texts together count as one version: one list and a broken
    // text make 1 + 1, two broken texts only 0 + 1.
    logApp(accepted ? 'info' : 'warn', 'website_urls_received', {
      valid: best !== null,
      cacheWritten: accepted,
      invalidReason: this.invalidReason,
      listCount: list.length,
      source: this.source,
      websiteUrlsMismatch: versions + Math.min(mirrorsWithoutJson, 1) > 1,
      mirrorCount,
    });
  }

  /** The site to open as far as is known without asking any. */
  pick(builtInUrl: string): WebsitePick {
    const [url = builtInUrl] = this.urls;
    return { url, source: this.source, reason: this.invalidReason, count: this.urls.length || 1 };
  }

  /** The address of the first listed site that answers. Never rejects. */
  async open(builtInUrl: string, probe: WebsiteProbe = probeWebsiteUrl, at = Date.now()): Promise<string> {
    const pick = this.pick(builtInUrl);
    // Held in a local variable, so a list that arrives during the probe cannot make the index
    // point to another site.
    const candidates = this.urls.length > 0 ? this.urls : [builtInUrl];
    const { index, outcome } = await this.choose(candidates, probe, at);
    logApp('info', 'official_site_open', {
      source: pick.source,
      invalidReason: pick.reason,
      listCount: pick.count,
      pickIndex: index,
      probe: outcome,
    });
    return candidates[index] ?? pick.url;
  }

  private async choose(
    candidates: readonly string[],
    probe: WebsiteProbe,
    at: number,
  ): Promise<{ index: number; outcome: ProbeOutcome }> {
    const count = candidates.length;
    // With one site the result could not change the choice, so it is not asked.
    if (count === 1) return { index: 0, outcome: 'single' };
    const key = candidates.join('\n');
    if (this.remembered?.key === key && at - this.remembered.at < WEBSITE_PROBE_CACHE_MS) {
      const { index } = this.remembered;
      logApp('info', `[vpn577-probe] cached pick=${index} n=${count}`);
      return { index, outcome: 'cached' };
    }
    const { index, results } = await probeWebsiteUrls(candidates, probe);
    const detail = `n=${count} results=${results.join(',')}`;
    if (index === null) {
      logApp('warn', `[vpn577-probe-fail] all_unreachable ${detail} open=first`);
      // Nothing is remembered here, so the next opening probes again.
      return { index: 0, outcome: 'all_unreachable' };
    }
    // `at` was set before the probe, so the half hour includes the time spent probing.
    this.remembered = { key, index, at };
    logApp('info', `[vpn577-probe] pick=${index} ${detail}`);
    return { index, outcome: 'ok' };
  }
}
