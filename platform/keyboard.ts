import { Keyboard, type KeyboardTypeOptions, Platform } from 'react-native';

/** For addresses. A browser's own field for them rewrites what is typed before anybody can check it. */
export const EMAIL_KEYBOARD: KeyboardTypeOptions = Platform.OS === 'web' ? 'default' : 'email-address';

/** Dragging a page closes the keyboard. A browser would take the field's own scrolling into sight for a drag. */
export const DISMISS_ON_DRAG = Platform.OS === 'web' ? 'none' : 'on-drag';

/** `height` is what the keyboard takes of the screen, without the system's own bar. */
export function onKeyboardChange(listener: (visible: boolean, height: number) => void): () => void {
  const shown = Keyboard.addListener('keyboardDidShow', ({ endCoordinates }) => listener(true, endCoordinates.height));
  const hidden = Keyboard.addListener('keyboardDidHide', () => listener(false, 0));
  return () => {
    shown.remove();
    hidden.remove();
  };
}

export function dismissKeyboard(): void {
  Keyboard.dismiss();
}
