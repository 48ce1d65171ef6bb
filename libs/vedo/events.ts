import { boxEvents } from '@/platform/native-modules';
import { asRecord } from '@/utils/common/check';

interface EngineListeners {
  onStatus(payload: unknown): void;
  onLogLine(message: string): void;
  /** The tunnel's service has ended, whoever wanted it. */
  onStopped(): void;
}

/** Listens to the engine from the first call on. In a build without it, each call tries again. */
export function createEngineEvents({ onStatus, onLogLine, onStopped }: EngineListeners) {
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
    events.addListener('VPNLifecycle', (payload) => {
      if (asRecord(payload)?.event === 'vpn_stopped') onStopped();
    });
  };
}
