import { playedAddress } from './service-address.web';

const PAGES = ['http:', 'https:'];
const OPENABLE = [...PAGES, 'mailto:', 'tel:'];

export async function openUrl(url: string): Promise<void> {
  const { protocol } = new URL(url);
  // An address such as "javascript:…" would run inside the app's own page.
  if (!OPENABLE.includes(protocol)) throw new Error('a browser does not open this kind of address');
  const opened = window.open(PAGES.includes(protocol) ? playedAddress(url) : url, '_blank');
  if (!opened) throw new Error('the browser blocked the new page');
  opened.opener = null;
}
