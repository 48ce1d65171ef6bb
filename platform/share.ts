import * as Sharing from 'expo-sharing';
import { Share } from 'react-native';

/** Opens the system share sheet. Resolves to false when it is known to have closed without a choice; Android never tells. */
export async function shareText(message: string, title?: string): Promise<boolean> {
  const result = await Share.share(title === undefined ? { message } : { message, title });
  return result.action !== Share.dismissedAction;
}

export function shareFile(uri: string, options: { mimeType?: string; title?: string } = {}): Promise<void> {
  const { mimeType, title } = options;
  return Sharing.shareAsync(uri, {
    ...(mimeType !== undefined && { mimeType }),
    ...(title !== undefined && { dialogTitle: title }),
  });
}
