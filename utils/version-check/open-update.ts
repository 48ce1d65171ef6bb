/*
 * Hands the download address from the current version snapshot to the platform's URL opener. A
 * missing address or a failed open ends in a log entry and a toast for the member, so a caller
 * needs no catch of its own for it.
 */
import { openUrl } from '@/platform/open-url';
import { RELIABLE_UPDATE_MASTER_ENABLED } from '@/settings/update';
import { logApp } from '@/utils/logger';
import { showToast } from '@/utils/notices/toast';
import { getVersionSnapshot } from './store';

const REF = 'openupdate-noop-2026-08-06';

/** Opens the download page outside the app. The prompt stays until the member postpones it. */
export async function openUpdate(): Promise<void> {
  const { u } = getVersionSnapshot();
  logApp('info', '[vercheck-open]', { hasUrl: Boolean(u), reliable: RELIABLE_UPDATE_MASTER_ENABLED });
  // With this switch on, the tap is logged and nothing is opened here.
  if (RELIABLE_UPDATE_MASTER_ENABLED) return;
  if (!u) {
    logApp('warn', '[VersionCheck] openUpdate 無 updateUrl，按鈕點了沒作用', { ref: REF });
    showToast('暂时没有下载地址，请稍后再试');
    return;
  }
  try {
    await openUrl(u);
  } catch (error) {
    logApp('error', '[VersionCheck] openUpdate 開啟失敗', { err: String(error), ref: REF });
    showToast('无法打开下载页面，请稍后再试');
  }
}
