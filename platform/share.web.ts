/*
 * Shares text or a stored file through the browser's share sheet. Both ways go through `share`,
 * which tells a dismissed sheet from a failure.
 */
import { readFileAt } from './files.web';

/** Few desktop browsers have a share sheet; those without one refuse. */
async function share(data: ShareData): Promise<boolean> {
  if (!('share' in navigator)) throw new Error('this browser has no share sheet');
  try {
    await navigator.share(data);
    return true;
  } catch (error) {
    // Closing the sheet rejects with this error, which is a choice of the user and no failure.
    if (error instanceof DOMException && error.name === 'AbortError') return false;
    throw error;
  }
}

export function shareText(message: string, title?: string): Promise<boolean> {
  return share({ text: message, ...(title !== undefined && { title }) });
}

/**
 * Drops the outcome, so a dismissed sheet resolves just like a finished one.
 */
export async function shareFile(uri: string, options: { mimeType?: string; title?: string } = {}): Promise<void> {
  const { name, bytes } = await readFileAt(uri);
  const file = new File([bytes], name, { type: options.mimeType ?? 'text/plain' });
  await share({ files: [file], ...(options.title !== undefined && { title: options.title }) });
}
