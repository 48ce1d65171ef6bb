import { asRecord, parseJson } from '@/utils/common/check';
import type { Clock } from '@/utils/common/clock';
import { logApp } from '@/utils/logger';
import { showToast } from '@/utils/notices/toast';
import { shareQrImage } from './qr-image';
import { urlHost } from './urls';

/** Any script of the page can post, not only ours. */
function readPressedImage(text: string): string | null {
  const { t, src } = asRecord(parseJson(text)) ?? {};
  return t === 'img' && typeof src === 'string' ? src : null;
}

/** Shares the picture that the page says was pressed, one at a time. */
export function createMessageHandler(pageOrigin: () => string | null, clock: Clock) {
  let isSharing = false;

  return async (text: string): Promise<void> => {
    const src = readPressedImage(text);
    if (src === null || isSharing) return;
    isSharing = true;
    const outcome = await shareQrImage(src, pageOrigin(), clock).catch(() => 'error' as const);
    isSharing = false;

    const host = outcome === 'blocked' && { host: urlHost(src) ?? 'invalid' };
    logApp(outcome === 'shared' ? 'info' : 'warn', '[PURCHASE] cashier.qr', { outcome, ...host });
    if (outcome !== 'shared') showToast('二维码保存失败，请直接截图', 'error');
  };
}
