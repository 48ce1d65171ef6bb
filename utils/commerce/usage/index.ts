/** The traffic of the plan's current period, and the way to buy a reset of it. */
export { createUsageFlow } from './flow';
export { usageView, type UsageRow, type UsageView } from './view';
