import { currentAppState } from '@/platform/app-state';
import { openUrl } from '@/platform/open-url';
import { nativeWebViewState } from '@/platform/web-view-probe';
import { APP_PAYMENT_ENABLED } from '@/utils/commerce/payment-switch';
import type { PaymentOrder } from '@/utils/commerce/purchase';
import { parseUrl } from '@/utils/common/check';
import { logApp } from '@/utils/logger';

/** "away": the member has left the app meanwhile. */
type CashierOpening = 'webview' | 'browser' | 'away' | 'fail';

export const CASHIER_FAILED_TEXT = '无法打开收银台，请稍后再试。';

/** Null for anything but a web address. Parsed as a browser does, so that no "@" or "\" passes one host off as another. */
export function urlOrigin(url: string | null): string | null {
  return url !== null && /^https?:\/\/[^/?#]/i.test(url) ? (parseUrl(url)?.origin ?? null) : null;
}

export function hasNativeWebView(): boolean {
  return nativeWebViewState() === 'ok';
}

/** Opens an order's payment page in the browser, or answers "webview": then the caller shows the cashier screen. */
export async function openCashier({ orderId, cashierUrl }: PaymentOrder): Promise<CashierOpening> {
  const log = (level: 'info' | 'warn', outcome: string, errCode?: string) =>
    logApp(level, '[PURCHASE] cashier.open', { orderId, outcome, errCode });
  if (!APP_PAYMENT_ENABLED) {
    log('info', 'app_off');
    return 'fail';
  }
  if (cashierUrl === null) return 'fail';
  // Any other scheme would let a reply start whatever app claims it.
  if (urlOrigin(cashierUrl) === null) {
    log('warn', 'fail', 'not_web_address');
    return 'fail';
  }
  const webView = nativeWebViewState();
  if (webView === 'ok') {
    log('info', 'webview');
    return 'webview';
  }
  // The browser would cover whatever he does there.
  if (currentAppState() === 'background') {
    log('info', 'away');
    return 'away';
  }
  const opening = await openUrl(cashierUrl).then(
    (): CashierOpening => 'browser',
    (): CashierOpening => 'fail',
  );
  log('warn', opening, webView);
  return opening;
}
