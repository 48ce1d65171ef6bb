import type { EmbeddedPage } from '@/platform/web-view';
import { hasNativeWebView } from '@/utils/commerce/order-view';

/** The library throws as it loads in a build without its native part, so it waits for the first use. */
export function loadWebView(): typeof EmbeddedPage {
  if (!hasNativeWebView()) return null;
  try {
    // eslint-disable-next-line @typescript-eslint/no-require-imports
    return (require('@/platform/web-view') as { EmbeddedPage: typeof EmbeddedPage }).EmbeddedPage;
  } catch {
    return null;
  }
}
