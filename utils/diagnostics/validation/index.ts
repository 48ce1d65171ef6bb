export type { SoftValidationOptions, SoftValidationReason, SoftValidationResult } from './types';
export { validateVpnDataPlaneSoft } from './validate';
