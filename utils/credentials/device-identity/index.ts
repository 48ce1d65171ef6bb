export { clearDeviceFingerprint, getDeviceFingerprint } from './fingerprint';
export { getAndroidId, getHardwareId, type HardwareId } from './hardware-id';
