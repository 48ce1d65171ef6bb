import { openUrl } from '@/platform/open-url';
import { RELIABLE_UPDATE_MASTER_ENABLED } from '@/settings/update';
import { logApp } from '@/utils/logger';
import { getVersionSnapshot } from './store';

const REF = 'openupdate-noop-2026-08-06';

/** Opens the download page outside the app. The prompt stays until the member postpones it. */
export async function openUpdate(): Promise<void> {
  const { u } = getVersionSnapshot();
  logApp('info', '[vercheck-open]', { hasUrl: Boolean(u), reliable: RELIABLE_UPDATE_MASTER_ENABLED });
  if (RELIABLE_UPDATE_MASTER_ENABLED) return;
  if (!u) {
    logApp('warn', '[VersionCheck] openUpdate 無 updateUrl，按鈕點了沒作用', { ref: REF });
    return;
  }
  try {
    await openUrl(u);
  } catch (error) {
    logApp('error', '[VersionCheck] openUpdate 開啟失敗', { err: String(error), ref: REF });
  }
}
