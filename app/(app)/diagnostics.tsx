export { DiagnosticsScreen as default } from '@/components/support/diagnostics/DiagnosticsScreen';
