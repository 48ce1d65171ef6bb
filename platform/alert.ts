import { Alert } from 'react-native';

export interface AlertButton {
  key: string;
  label: string;
  style?: 'default' | 'cancel' | 'destructive';
}

/** Shows the system's alert and resolves to the pressed button's key, or null when it was dismissed. */
export function showAlert(title: string, message: string, buttons: readonly AlertButton[]): Promise<string | null> {
  return new Promise((resolve) => {
    const choices = buttons.map(({ key, label, style }) => ({
      text: label,
      onPress: () => resolve(key),
      ...(style && { style }),
    }));
    Alert.alert(title, message, choices, { cancelable: true, onDismiss: () => resolve(null) });
  });
}
