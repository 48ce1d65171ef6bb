export { createProtocolTest } from './flow';
export type { ProtocolTestHost } from './state';
export { describeProtocolTest, type ProtocolRow } from './view';
