export { armMemberReconnect, disarmMemberReconnect, reconnectMember } from './reconnect';
export { NET_RECONNECT_ROAD, type MemberReconnectRequest, type MemberReconnectResult } from './rounds';
