export { getAndroid16LeakPersistenceState, runAndroid16UdpLeakProbe } from './leak';
export { type Android16NetworkAnomaly, detectAndroid16NetworkAnomaly } from './networks';
export { readPostUpdateAgeMs, runAndroid16PostUpdateProbe } from './post-update';
