import * as Clipboard from 'expo-clipboard';

/** Resolves to whether the text was taken. */
export function copyText(text: string): Promise<boolean> {
  return Clipboard.setStringAsync(text);
}
