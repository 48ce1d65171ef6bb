export { describeCarrier, getCarrierInfo, getLastCarrierSnapshot, runCarrierInfoProbeAndLog } from './carrier';
export type { CarrierEntry, CarrierInfo, CarrierSnapshot } from './types';
