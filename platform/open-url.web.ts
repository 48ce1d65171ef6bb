const OPENABLE = ['http:', 'https:', 'mailto:', 'tel:'];

export async function openUrl(url: string): Promise<void> {
  // An address such as "javascript:…" would run inside the app's own page.
  if (!OPENABLE.includes(new URL(url).protocol)) throw new Error('a browser does not open this kind of address');
  const opened = window.open(url, '_blank');
  if (!opened) throw new Error('the browser blocked the new page');
  opened.opener = null;
}
