import type { Timer } from '@/utils/common/clock';
import { tokenManager } from '@/utils/credentials/token-manager';
import { logApp } from '@/utils/logger';

const MEMBER_RENEWAL_DEFAULT_COOLDOWN_SEC = 90;
const MEMBER_RENEWAL_MAX_COOLDOWN_SEC = 900;
const MEMBER_RENEWAL_AUTO_REFETCH_CAP = 3;
const MEMBER_RENEWAL_REFETCH_JITTER_MAX_MS = 30_000;

export type RenewalCooldownExpiredHandler = (expiry: { seq: number }) => void;

interface Cooldown {
  until: number;
  seconds: number;
  /** The member epoch that was throttled; under another one the cooldown counts no more. */
  epoch: number;
  blocked: number;
  timer: Timer;
}

let cooldown: Cooldown | null = null;
let expiredHandler: RenewalCooldownExpiredHandler | null = null;
/** Re-fetches of the node catalogue after a cooldown, counted for one member epoch. */
const refetch = { epoch: -1, count: 0, timer: undefined as Timer | undefined };

const isCurrent = (epoch: number) => tokenManager.isMutationEpoch(epoch, 'member');

function clearMemberRenewalCooldown(): void {
  if (cooldown) clearTimeout(cooldown.timer);
  cooldown = null;
}

/** Whether the backend has asked for a pause that still lasts. */
export function memberRenewalCooldownBlocks(): boolean {
  if (!cooldown) return false;
  if (!isCurrent(cooldown.epoch)) {
    clearMemberRenewalCooldown();
    return false;
  }
  if (Date.now() >= cooldown.until) return false;
  cooldown.blocked += 1;
  return true;
}

/** Starts the pause that a reply with status 429 asks for. */
export function armMemberRenewalCooldown(retryAfterSec: number, epoch: number): void {
  const isAsked = Number.isFinite(retryAfterSec) && retryAfterSec > 0;
  const wanted = isAsked ? Math.ceil(retryAfterSec) : MEMBER_RENEWAL_DEFAULT_COOLDOWN_SEC;
  const seconds = Math.min(wanted, MEMBER_RENEWAL_MAX_COOLDOWN_SEC);
  clearMemberRenewalCooldown();
  const until = Date.now() + seconds * 1000;
  cooldown = { until, seconds, epoch, blocked: 0, timer: setTimeout(endCooldown, seconds * 1000) };
  logApp('warn', '[VPN609] renewal_throttled', {
    renewal_http: 429,
    renewal_retry_after_sec: isAsked ? retryAfterSec : -1,
    renewal_cooldown_sec: seconds,
    renewal_cooldown_source: isAsked ? 'retry_after' : 'default',
    renewal_cooldown_until: until,
  });
}

function endCooldown(): void {
  const ended = cooldown;
  clearMemberRenewalCooldown();
  if (!ended || !isCurrent(ended.epoch)) return;
  if (refetch.epoch !== ended.epoch) Object.assign(refetch, { epoch: ended.epoch, count: 0 });
  const capped = refetch.count >= MEMBER_RENEWAL_AUTO_REFETCH_CAP;
  const seq = capped ? 0 : ++refetch.count;
  const delayMs = capped ? 0 : Math.floor(Math.random() * (MEMBER_RENEWAL_REFETCH_JITTER_MAX_MS + 1));
  logApp('info', '[VPN609] renewal_cooldown_expired', {
    caller_count: ended.blocked,
    renewal_cooldown_sec: ended.seconds,
    auto_refetch_seq: seq,
    auto_refetch_capped: capped,
    jitter_ms: delayMs,
  });
  if (capped) return;
  clearTimeout(refetch.timer);
  refetch.timer = setTimeout(() => askForRefetch(seq, ended.epoch), delayMs);
}

function askForRefetch(seq: number, epoch: number): void {
  if (!isCurrent(epoch)) return;
  try {
    expiredHandler?.({ seq });
  } catch {
    // The catalogue in use stays until the next fetch.
  }
}

/** Registers the one handler that fetches the node catalogue again after a cooldown. */
export function setMemberRenewalCooldownExpiredHandler(handler: RenewalCooldownExpiredHandler): void {
  expiredHandler = handler;
}

export function clearMemberRenewalCooldownExpiredHandler(handler: RenewalCooldownExpiredHandler): void {
  if (expiredHandler === handler) expiredHandler = null;
}

export function resetMemberRenewalAutoRefetchCount(): void {
  refetch.count = 0;
}
