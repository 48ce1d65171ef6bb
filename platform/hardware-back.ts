import { BackHandler } from 'react-native';

/** The listener answers true when it has dealt with the press. The newest listener is asked first. */
export function onHardwareBack(listener: () => boolean): () => void {
  const subscription = BackHandler.addEventListener('hardwareBackPress', listener);
  return () => subscription.remove();
}
