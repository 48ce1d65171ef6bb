export { armMemberReconnect, disarmMemberReconnect, reconnectMember } from './reconnect';
export { NET_RECONNECT_ROAD } from './rounds';
