export { NO_PUBLIC_IP, PublicIpReading, type PublicIpState } from './reading';
export { isLikelyIp } from './services';
export { fetchPublicIPSnapshot } from './snapshot';
