import { TextInput } from 'react-native';

/** Whether what is typed now goes into a field. */
export const isFieldFocused = (): boolean => TextInput.State.currentlyFocusedInput() !== null;
