export { runVpnOperation } from './operation';
export { asWorkers, nodeParams } from './profile';
export { userIdOf } from './refusals';
export { startVpnForRegion } from './start';
