export { NO_PUBLIC_IP, PublicIpReading, type PublicIpState } from './reading';
export { fetchPublicIPSnapshot } from './snapshot';
