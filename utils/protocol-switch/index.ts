/*
 * Keeps a per-user hint that asks for another protocol and leaves out the direct leg. A trigger
 * checks the wish, then puts the hint in memory and in the key-value store; the synchronous getter
 * answers from memory and lets the stored hint follow. Both share the two maps inside
 * createProtocolSwitch, so they must come from the same instance to see each other's changes at
 * once.
 */
import { keyValue } from '@/platform/key-value';
import { SK6_DIRECT_TAG } from '@/settings/engine';
import { asFiniteNumber, asRecord, asText, errorMessage, parseJson } from '@/utils/common/check';
import { systemClock, type Clock } from '@/utils/common/clock';
import { logApp } from '@/utils/logger';

const KEY_PREFIX = 'coldstart_force_hint:';
const COOLDOWN_MS = 60_000;
const SWITCH = { forceProtocol: 'vless-reality', disabledTags: [SK6_DIRECT_TAG], ttlMs: 1_800_000 };

/** Which protocol a user's next profiles put first and which legs they leave out; as it is stored. */
export interface ColdStartForceHint {
  ts: number;
  ttl_ms: number;
  forceProtocol: string;
  disabledTags: readonly string[];
}

export interface ProtocolSwitchWish {
  userId: number;
  currentNodeId: number;
  reason: string;
  /** Null where the plan does not say. */
  canAccessVless: boolean | null;
}

type ProtocolSwitchAnswer =
  { fired: true; lastTriggerMs: number; hint: typeof SWITCH } | { fired: false; skippedReason: string };

/**
 * A record without a list of tags is no hint. A missing time or lifetime becomes 0, which makes
 * the hint expire at its first reading.
 */
function readHint(text: string | null): ColdStartForceHint | null {
  const { ts, ttl_ms, forceProtocol, disabledTags } = asRecord(parseJson(text ?? '')) ?? {};
  if (!Array.isArray(disabledTags)) return null;
  return {
    ts: asFiniteNumber(ts) ?? 0,
    ttl_ms: asFiniteNumber(ttl_ms) ?? 0,
    forceProtocol: asText(forceProtocol) ?? '',
    disabledTags: disabledTags.filter((tag) => typeof tag === 'string'),
  };
}

const storeFailed = (error: unknown) =>
  logApp('warn', '[AutoProtocolSwitch] store failed', { error: errorMessage(error) });

/** Remembers for half an hour that a user's usual protocol does not get through. */
export function createProtocolSwitch(clock: Clock = systemClock) {
  /** By user; null while the stored one is being read, and when there is none. */
  const hints = new Map<number, ColdStartForceHint | null>();
  // Held in memory alone, so the cooldown starts afresh with a new instance.
  const lastSwitchAt = new Map<number, number>();

  async function load(userId: number): Promise<void> {
    // Set before the first await, so that a second getter call finds an entry and starts no second
    // read.
    hints.set(userId, null);
    const stored = readHint(await keyValue.get(KEY_PREFIX + userId));
    // A switch may have set a newer hint during the read; that one must win over the stored one.
    hints.set(userId, hints.get(userId) ?? stored);
  }

  /** The first call for a user only sets the reading of his stored hint going. */
  function getColdStartForceHintSync(userId: number): ColdStartForceHint | null {
    if (userId > 0 && !hints.has(userId)) load(userId).catch(storeFailed);
    const hint = hints.get(userId) ?? null;
    // At 1,799,999 ms a hint of half an hour still holds, at 1,800,000 it is expired.
    if (!hint || clock.now() - hint.ts < hint.ttl_ms) return hint;
    // Null instead of deletion, or the next call would read the store again, perhaps before the
    // removal is done.
    hints.set(userId, null);
    keyValue.remove(KEY_PREFIX + userId).catch(storeFailed);
    return null;
  }

  function refusalOf({ userId, currentNodeId, canAccessVless }: ProtocolSwitchWish): string | null {
    // Written as a negation so that NaN is refused too.
    if (!(userId > 0)) return 'invalid_userid';
    if (!Number.isFinite(currentNodeId) || currentNodeId <= 0) return 'invalid_nodeid';
    if (canAccessVless === false) return 'vless_not_entitled';
    // A user without an earlier switch gets an infinite distance, which no cooldown exceeds.
    return clock.now() - (lastSwitchAt.get(userId) ?? -Infinity) < COOLDOWN_MS ? 'cooldown' : null;
  }

  async function triggerAutoProtocolSwitch(wish: ProtocolSwitchWish): Promise<ProtocolSwitchAnswer> {
    const skippedReason = refusalOf(wish);
    if (skippedReason !== null) {
      logApp('info', '[AutoProtocolSwitch] skipped', { ...wish, skippedReason });
      return { fired: false, skippedReason };
    }
    const { ttlMs, ...order } = SWITCH;
    const hint = { ts: clock.now(), ttl_ms: ttlMs, ...order };
    lastSwitchAt.set(wish.userId, hint.ts);
    // Memory is updated before the write is awaited: a second trigger meanwhile meets the
    // cooldown, and a failed write still leaves the hint in force for this instance.
    hints.set(wish.userId, hint);
    await keyValue.set(KEY_PREFIX + wish.userId, JSON.stringify(hint)).catch(storeFailed);
    logApp('info', '[AutoProtocolSwitch] fired', { ...wish, ...SWITCH });
    return { fired: true, lastTriggerMs: hint.ts, hint: SWITCH };
  }

  return { getColdStartForceHintSync, triggerAutoProtocolSwitch };
}

export const { getColdStartForceHintSync, triggerAutoProtocolSwitch } = createProtocolSwitch();
