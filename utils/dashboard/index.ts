export { clearKeloBalanceCache } from './balance-cache';
export { createDashboard } from './dashboard';
export type { DashboardInputs } from './inputs';
export { dashboardView, type DashboardView, type OverlayView, type PageView } from './view';
export type * from './view-model';
