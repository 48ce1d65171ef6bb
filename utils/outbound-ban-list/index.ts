/*
 * Counts failures and keeps ban ends by outbound tag in one map, and writes the whole map to the
 * key-value store when a recording changes it. The store is read once: the recording calls wait
 * for that read, while getBannedOutboundsSync sets it going and answers from memory. Both readers
 * drop lapsed entries first, which changes the map but not the store. The functions exported at
 * the foot share a single list.
 */
import { keyValue } from '@/platform/key-value';
import { asFiniteNumber, asRecord, errorMessage } from '@/utils/common/check';
import { systemClock, type Clock } from '@/utils/common/clock';
import { stillCounts } from '@/utils/common/strikes';
import { logApp } from '@/utils/logger';

const STORAGE_KEY = 'outbound:banList:v1';
/**
 * Half an hour, used both as the length of a ban and as the age at which a mere count is
 * forgotten.
 */
const BAN_DURATION_MS = 1_800_000;
const DEFAULT_FAIL_THRESHOLD = 3;

interface OutboundBanEntry {
  failCount: number;
  /** 0 while the outbound is only counted. */
  bannedUntil: number;
  firstFailAt: number;
}

interface OutboundFailureRecord {
  /**
   * True just for the failure that starts the ban; those that come while it runs get false.
   */
  newlyBanned: boolean;
  failCount: number;
  bannedUntil: number;
  banDurationMs: number;
}

function readEntry(value: unknown): OutboundBanEntry {
  const number = (name: keyof OutboundBanEntry) => asFiniteNumber(asRecord(value)?.[name]) ?? 0;
  return { failCount: number('failCount'), bannedUntil: number('bannedUntil'), firstFailAt: number('firstFailAt') };
}

/** Counts failed reachability probes by outbound; a few in a row ban it for a while, also over a restart. */
export function createOutboundBanList(clock: Clock = systemClock) {
  const entries = new Map<string, OutboundBanEntry>();
  let loading: Promise<void> | null = null;
  let isLoaded = false;

  /** Recording leaves this out, so a lapsed ban that nobody has looked at comes back with the next failure. */
  function pruned(): [string, OutboundBanEntry][] {
    for (const [tag, { failCount: count, bannedUntil: outUntil, firstFailAt: firstAt }] of entries) {
      if (!stillCounts({ count, outUntil, firstAt }, clock.now(), BAN_DURATION_MS)) entries.delete(tag);
    }
    return [...entries];
  }

  async function load(): Promise<void> {
    try {
      const stored = asRecord(JSON.parse((await keyValue.get(STORAGE_KEY)) ?? 'null')) ?? {};
      for (const [tag, entry] of Object.entries(stored)) entries.set(tag, readEntry(entry));
      pruned();
    } catch (error) {
      logApp('warn', '[OutboundBanList] load failed', { error: errorMessage(error) });
    }
    isLoaded = true;
  }

  // Keeps the promise, so that calls made at the same time share one read. As load catches a store
  // error, the promise still resolves then, and the read is not tried again.
  const loadOutboundBanList = (): Promise<void> => (loading ??= load());

  function persist(): void {
    keyValue
      .set(STORAGE_KEY, JSON.stringify(Object.fromEntries(entries)))
      .catch((error) => logApp('warn', '[OutboundBanList] persist failed', { error: errorMessage(error) }));
  }

  const isBanned = ({ bannedUntil }: OutboundBanEntry) => bannedUntil > clock.now();

  return {
    loadOutboundBanList,

    /** Empty until the stored list has been read, which the first call sets going. */
    getBannedOutboundsSync(): Set<string> {
      if (!isLoaded) void loadOutboundBanList();
      return new Set(pruned().flatMap(([tag, entry]) => (isBanned(entry) ? [tag] : [])));
    },

    // Also holds tags that are only counted. The entries are copies, so a caller cannot alter the
    // list through them.
    getBanListSnapshot: (): Record<string, OutboundBanEntry> =>
      Object.fromEntries(pruned().map(([tag, entry]) => [tag, { ...entry }])),

    async recordOutboundFailure(
      outboundTag: string,
      threshold = DEFAULT_FAIL_THRESHOLD,
    ): Promise<OutboundFailureRecord> {
      // No other await follows, so calls made at once each read and set the map undisturbed: with
      // a threshold of 3, three together count 1, 2, 3, and the third bans.
      await loadOutboundBanList();
      const tag = outboundTag.trim();
      const prior = entries.get(tag) ?? { failCount: 0, bannedUntil: 0, firstFailAt: 0 };
      const answer = ({ failCount, bannedUntil }: OutboundBanEntry, newlyBanned: boolean) => ({
        newlyBanned,
        failCount,
        bannedUntil,
        banDurationMs: BAN_DURATION_MS,
      });
      // A running ban is neither lengthened nor counted further.
      if (tag === '' || isBanned(prior)) return answer(prior, false);

      const failCount = prior.failCount + 1;
      const newlyBanned = failCount >= threshold;
      const entry = {
        failCount,
        bannedUntil: newlyBanned ? clock.now() + BAN_DURATION_MS : 0,
        firstFailAt: prior.failCount > 0 ? prior.firstFailAt : clock.now(),
      };
      entries.set(tag, entry);
      persist();
      return answer(entry, newlyBanned);
    },

    /** Ends the count, and not a running ban. */
    async recordOutboundSuccess(outboundTag: string): Promise<void> {
      await loadOutboundBanList();
      const tag = outboundTag.trim();
      const entry = entries.get(tag);
      if (!entry) return;
      // With the count at 0, the first failure after the ban counts as 1; a 3 left here could go
      // to 4 and ban again at once.
      if (isBanned(entry)) entries.set(tag, { ...entry, failCount: 0 });
      else entries.delete(tag);
      persist();
    },

    async resetOnNetworkChange(): Promise<void> {
      await loadOutboundBanList();
      if (entries.size === 0) return;
      entries.clear();
      persist();
      logApp('info', '[OutboundBanList] cleared on network change');
    },
  };
}

export const {
  loadOutboundBanList,
  getBannedOutboundsSync,
  getBanListSnapshot,
  recordOutboundFailure,
  recordOutboundSuccess,
  resetOnNetworkChange,
} = createOutboundBanList();
