export { createDashboard } from './dashboard';
export type { DashboardInputs, WarmResumePhase } from './inputs';
export { isCarried, isHeldLine, type LineState } from './view/line';
export { dashboardView, type DashboardView, type OverlayView, type PageView } from './view/view';
export type * from './view/view-model';
