import { NativeEventEmitter, NativeModules } from 'react-native';

/** The native part that downloads, verifies and installs a new version. Its answers are outside input. */
export interface UpdateInstaller {
  getCurrentState(): Promise<unknown>;
  startUpdateDownload(signedManifest: string): Promise<unknown>;
  installVerifiedUpdate(): Promise<unknown>;
  cancelUpdate(): Promise<unknown>;
}

/** Null in a build without it. */
export function updateInstaller(): UpdateInstaller | null {
  return (NativeModules['ReliableUpdate'] as UpdateInstaller | undefined) ?? null;
}

export function onUpdateInstallerState(listener: (state: unknown) => void): () => void {
  const subscription = new NativeEventEmitter(NativeModules['ReliableUpdate']).addListener('ReliableUpdateState', listener);
  return () => subscription.remove();
}
