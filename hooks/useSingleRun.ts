import { useCallback, useRef, useState } from 'react';

/** Runs one piece of work at a time, and tells whether it is under way. Calls that come meanwhile are dropped. */
export function useSingleRun(): [isRunning: boolean, run: (work: () => Promise<void>) => Promise<void>] {
  const [isRunning, setRunning] = useState(false);
  const running = useRef(false);
  const run = useCallback(async (work: () => Promise<void>) => {
    if (running.current) return;
    running.current = true;
    setRunning(true);
    try {
      await work();
    } finally {
      running.current = false;
      setRunning(false);
    }
  }, []);
  return [isRunning, run];
}
