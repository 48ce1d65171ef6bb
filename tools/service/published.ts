import { createCipheriv } from 'node:crypto';
import { ORIGIN_PAYLOAD_IV, ORIGIN_PAYLOAD_KEY } from '@/settings/origins';

/** Origins that the browser build learns from the published text only. */
export const PUBLISHED_API_ORIGINS = ['https://edge-1.veltrane.test', 'https://edge-2.veltrane.test'];
export const PUBLISHED_WEBSITES = ['https://www.veltrane.test', 'https://help.veltrane.test'];

/** The text that all mirrors serve. */
export function createPublished() {
  const published = {
    /** What the text says. Tests may change it. */
    payload: { apiUrls: PUBLISHED_API_ORIGINS, websiteUrls: PUBLISHED_WEBSITES },
    /** Alters one byte of the text, which then no longer opens. */
    changedByte: false,

    /** Any content as a mirror would serve it, for a fault that gives one mirror a text of its own. */
    encipher(payload: object): string {
      const cipher = createCipheriv('aes-128-cbc', ORIGIN_PAYLOAD_KEY, ORIGIN_PAYLOAD_IV);
      return cipher.update(JSON.stringify(payload), 'utf8', 'base64') + cipher.final('base64');
    },

    text(): string {
      const text = published.encipher(published.payload);
      if (!published.changedByte) return text;
      const bytes = Buffer.from(text, 'base64');
      bytes.writeUInt8(bytes.readUInt8(0) ^ 1, 0);
      return bytes.toString('base64');
    },
  };
  return published;
}
