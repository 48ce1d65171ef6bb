import { createSimulatedLock } from './simulated/lock';

export type * from './biometrics-types';

const lock = createSimulatedLock(localStorage);

// Browser tests and the developer console steer the lock from here.
Object.assign(globalThis, { veltraneLock: lock.control });

export const { biometrics } = lock;
