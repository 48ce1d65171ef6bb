import { readNativeRuntimeConfig } from './config';

let lastEnvironment: string | null = null;

export function currentBrand(): string {
  return readNativeRuntimeConfig().b;
}

/** The environment, or null. One that was seen stays, even when a later reading names none. */
export function currentEnv(): string | null {
  lastEnvironment = readNativeRuntimeConfig().e ?? lastEnvironment;
  return lastEnvironment;
}

currentEnv();
