export { createLogsFlow } from './flow';
export { trackReportModal, type ReportModalTracker } from './modal-marker';
