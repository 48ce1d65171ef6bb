import { boxEvents } from '@/platform/native-modules';
import { asRecord } from '@/utils/common/check';

interface EngineListeners {
  onStatus(payload: unknown): void;
  onLogLine(message: string): void;
}

/** Listens to the engine from the first call on. In a build without it, each call tries again. */
export function createEngineEvents({ onStatus, onLogLine }: EngineListeners) {
  let isAttached = false;
  return function attachEngineListeners(): void {
    const events = isAttached ? null : boxEvents();
    if (!events) return;
    isAttached = true;
    events.addListener('status', onStatus);
    events.addListener('console.log', (payload) => {
      const message = asRecord(payload)?.message;
      if (typeof message === 'string') onLogLine(message);
    });
  };
}
