import { urlOrigin } from '@/utils/commerce/order-view';
import { logApp } from '@/utils/logger';
import { classifyCashierNav, urlHost } from './urls';

/** Keeps the web view on web pages, and knows whose page it shows. */
export function createNavigationFilter(onBlocked: () => void) {
  let pageOrigin: string | null = null;

  function arriveAt(url: string): void {
    pageOrigin = urlOrigin(url) ?? pageOrigin;
  }

  return {
    pageOrigin: () => pageOrigin,
    /** For the first page, about which the web view does not ask. */
    arriveAt,

    /** Answers at once: the web view lets a load through when it is kept waiting. */
    allowNavigation(url: string, isTopFrame: boolean): boolean {
      const nav = classifyCashierNav(url);
      if (nav.kind === 'blocked') {
        logApp('warn', '[PURCHASE] cashier.blocked', { host: nav.host });
        onBlocked();
        return false;
      }
      if (isTopFrame) arriveAt(url);
      logApp('info', '[PURCHASE] cashier.nav', { host: urlHost(url) ?? 'about' });
      return true;
    },
  };
}
