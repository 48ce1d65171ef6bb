import { createSimulatedLock } from '@/platform/simulated/lock';

export type * from '@/platform/biometrics-types';

/** A test enrols the phone's `lock` and sets its answers; `lock.reset()` takes it away again. */
export const { biometrics, control: lock } = createSimulatedLock({ getItem: () => null, setItem: () => undefined });
