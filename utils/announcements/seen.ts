import type { KeyValueStore } from '@/platform/key-value';

export type SeenStorage = Pick<KeyValueStore, 'get' | 'set'>;
export type Env = 'uat' | 'prod';

const seenStorageKey = (env: Env): string => `vpn559.seen.${env}.veltrane`;

function parseSeen(text: string | null): number | null {
  return /^[1-9]\d*$/.test(text ?? '') && Number.isSafeInteger(Number(text)) ? Number(text) : null;
}

/** The stored id of the announcement that was read last. A store that has failed once is written no more. */
export function createSeenRecord(storage: SeenStorage, env: Env) {
  const key = seenStorageKey(env);
  let isWorking = true;

  function giveUp(): null {
    isWorking = false;
    return null;
  }

  return {
    read: (): Promise<number | null> => storage.get(key).then(parseSeen, giveUp),
    write(id: number): void {
      if (isWorking) storage.set(key, String(id)).catch(giveUp);
    },
  };
}
