export { fetchRawIpSnapshot } from './ask';
export { isNodeSwitchInFlight, markNodeSwitchInFlight } from './node-switch';
export { NO_PUBLIC_IP, PublicIpReading, type PublicIpState } from './reading';
export { isLikelyPublicIp } from './services';
export { fetchPublicIPSnapshot } from './snapshot';
