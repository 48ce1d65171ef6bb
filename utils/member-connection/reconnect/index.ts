export { armMemberReconnect, disarmMemberReconnect, reconnectMember, type MemberReconnectHandler } from './reconnect';
export { NET_RECONNECT_ROAD, type MemberReconnectRequest, type MemberReconnectResult } from './rounds';
