export type { SoftValidationResult } from './types';
export { validateVpnDataPlaneSoft } from './validate';
