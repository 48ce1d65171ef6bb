import type { UpdateInstaller } from './reliable-update';

/** A browser installs nothing. */
export const updateInstaller = (): UpdateInstaller | null => null;
export const onUpdateInstallerState = () => () => undefined;
