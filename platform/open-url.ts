import { Linking } from 'react-native';

/** Hands an address to the system. Rejects when nothing there opens it. */
export async function openUrl(url: string): Promise<void> {
  await Linking.openURL(url);
}
