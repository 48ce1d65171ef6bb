export { describeCarrier, getCarrierInfo, getLastCarrierSnapshot, runCarrierInfoProbeAndLog } from './carrier';
export { deviceClassOf } from './device-class';
export type { CarrierInfo, CarrierSnapshot } from './types';
