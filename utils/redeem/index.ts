export { formatExpiryCountdown, formatRedeemedAt, formatTrafficMb, formatTrafficParts } from './format';
