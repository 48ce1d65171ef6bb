import { AppState } from 'react-native';

/** "active", "background", "inactive" and whatever else a platform says. */
export function currentAppState(): string {
  return AppState.currentState ?? 'unknown';
}

export function onAppStateChange(listener: (state: string) => void): () => void {
  const subscription = AppState.addEventListener('change', listener);
  return () => subscription.remove();
}
