export { formatQuotaBytes } from './bytes';
export { decideMemberEntitlementGain, memberEntitlementAvailable, type Availability } from './entitlement';
export { deriveKeloQuotaTeardown, shouldTeardownPeriodQuota, type FreeTrafficReading } from './teardown';
export { fetchUsage, logUsageIncrease } from './usage';
export { quotaPolicyClass, quotaView, type QuotaView } from './view';
