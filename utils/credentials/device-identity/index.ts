export { clearDeviceFingerprint, getDeviceFingerprint } from './fingerprint';
export { getAndroidId, getHardwareId } from './hardware-id';
