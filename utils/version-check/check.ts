import { currentAppState, onAppStateChange } from '@/platform/app-state';
import { VERSION_CHECK_TIMEOUT_MS, VERSION_RECHECK_GAP_MS } from '@/settings/update';
import { backendFetch } from '@/utils/backend/fetch';
import { currentBrand, versionCheckPath } from '@/utils/backend/runtime-config';
import { appVersion } from '@/utils/brand';
import { asRecord, errorMessage, optionalText, type JsonRecord } from '@/utils/common/check';
import { isWithin } from '@/utils/common/clock';
import { logApp } from '@/utils/logger';
import { forceInvalidateNodeCache } from '@/utils/nodes/list-keys';
import { loadSticky, saveSticky, stickyAfterSuccess, stickyId } from './sticky';
import { changeVersionSnapshot, getVersionSnapshot } from './store';

type VersionTrigger = 'call' | 'poll' | 'foreground' | 'too_old' | 'connect_fail' | 'switch_fail';

/** The backend's refusal of a client that is too old to connect. */
export const APP_VERSION_TOO_OLD = 'APP_VERSION_TOO_OLD';

let checks = 0;
let applied = 0;
let lastRecheckAt = 0;
let watchingForeground = false;

/** Only an answer newer than the last applied one counts: checks overlap, and answers may overtake each other. */
export function isNewerThanApplied(check: number, lastApplied: number): boolean {
  return check > lastApplied;
}

/** Asks whether this version is still supported. Never rejects, and never keeps the member from connecting. */
export async function checkVersion(trigger: VersionTrigger = 'call'): Promise<string> {
  checks += 1;
  const check = checks;
  const answer = await askBackend();
  return typeof answer === 'string' ? fallBack(answer, trigger, check) : apply(answer, trigger, check);
}

/** The answer's data, or the reason why there is none. */
async function askBackend(): Promise<JsonRecord | string> {
  try {
    const reply = await backendFetch(versionCheckPath('android', appVersion(), currentBrand()), {
      headers: { 'Content-Type': 'application/json' },
      timeoutMs: VERSION_CHECK_TIMEOUT_MS,
    });
    if (!reply.ok) return `http_${reply.status}`;
    const envelope = asRecord(await reply.json());
    const data = asRecord(envelope?.['data']);
    return envelope?.['code'] === 0 && data ? data : `code_${String(envelope?.['code'] ?? 'none')}`;
  } catch (error) {
    return `network:${errorMessage(error).slice(0, 80)}`;
  }
}

function apply(data: JsonRecord, trigger: VersionTrigger, check: number): string {
  if (!isNewerThanApplied(check, applied)) return getVersionSnapshot().status;
  applied = check;
  const status = optionalText(data['status']) ?? 'ok';
  const message = optionalText(data['message']);
  const u = optionalText(data['updateUrl']);
  const latestVersion = optionalText(data['latestVersion']);
  changeVersionSnapshot({
    fromSticky: false,
    status,
    message,
    u,
    latestVersion,
    signedUpdateManifest: optionalText(data['updateManifestBase64']),
    // A postponed recommendation stays postponed; a forced update comes back.
    ...(trigger !== 'call' && status !== 'recommend_update' && { dismissed: false }),
  });
  const sticky = stickyAfterSuccess(stickyId(currentBrand(), appVersion()), status, u, message, latestVersion);
  if (sticky !== 'keep') saveSticky(sticky);
  logApp('info', '[vercheck]', { status, latestVersion, trigger, hasUrl: Boolean(u) });
  if (status === 'force_update') void clearNodeLists(latestVersion);
  return status;
}

async function clearNodeLists(latestVersion: string | undefined): Promise<void> {
  const ok = await forceInvalidateNodeCache();
  const message = '[VersionCheck] force_update detected — node cache invalidated';
  logApp('warn', message, { ok, latestVersion, ref: 'log573-p0-2' });
}

/** After a failed check a remembered forced update holds; otherwise nothing changes. */
async function fallBack(reason: string, trigger: VersionTrigger, check: number): Promise<string> {
  const sticky = await loadSticky(stickyId(currentBrand(), appVersion()));
  if (!isNewerThanApplied(check, applied)) return getVersionSnapshot().status;
  if (!sticky) {
    logApp('warn', '[vercheck-fail]', { reason, trigger });
    return 'ok';
  }
  applied = check;
  const { u, message, latestVersion } = sticky;
  changeVersionSnapshot({ fromSticky: true, status: 'force_update', message, u, latestVersion, dismissed: false });
  logApp('warn', '[vercheck-sticky]', { reason, trigger, latestVersion });
  return 'force_update';
}

/** The regular check. In the background nobody sees its outcome, and the return to the app brings a check of its own. */
export function pollVersion(): void {
  if (currentAppState() === 'active') void checkVersion('poll');
}

/** Checks again, at most once a minute and only while the app is in use. */
export function recheckVersion(trigger: VersionTrigger): void {
  const now = Date.now();
  if (currentAppState() !== 'active' || isWithin(VERSION_RECHECK_GAP_MS, lastRecheckAt, now)) return;
  lastRecheckAt = now;
  void checkVersion(trigger);
}

/** Rechecks on every return to the app, for as long as the process lives. */
export function watchForegroundForVersion(): void {
  if (watchingForeground) return;
  watchingForeground = true;
  onAppStateChange((state) => {
    if (state === 'active') recheckVersion('foreground');
  });
}

/** Brings the update prompt back after the backend refused a connect because the app is too old. */
export async function promptUpdateForTooOld(trigger: 'connect' | 'switch'): Promise<void> {
  const { status, dismissed } = getVersionSnapshot();
  logApp('warn', '[VPN665] too_old_prompt', { trigger, status, was_dismissed: dismissed });
  if (status === 'force_update' || status === 'recommend_update') {
    changeVersionSnapshot({ dismissed: false });
    return;
  }
  lastRecheckAt = Date.now();
  const result = await checkVersion('too_old');
  if (result === 'recommend_update') changeVersionSnapshot({ dismissed: false });
  const shown = (result === 'force_update' || result === 'recommend_update') && !getVersionSnapshot().dismissed;
  logApp('info', '[VPN665] too_old_prompt_result', { trigger, result, shown });
}
