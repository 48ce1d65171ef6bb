export { armMemberReconnect, disarmMemberReconnect, reconnectMember, type MemberReconnectHandler } from './reconnect';
export type { MemberReconnectRequest, MemberReconnectResult } from './rounds';
