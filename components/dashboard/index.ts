// What a dashboard is put together from. The shipped brand's screens name their files instead, and so load no more.
export { ActionButton } from './legacy/ActionButton';
export { NodeList } from './legacy/nodes/NodeList';
export { ConfigRotateRow } from './legacy/settings/ConfigRotateRow';
export { IpCard } from './legacy/summary/IpCard';
export { StatusBar } from './legacy/summary/StatusBar';
export { TierCard } from './legacy/summary/TierCard';
export { TrafficStats } from './legacy/summary/TrafficStats';
export { LogoutConfirm } from './LogoutConfirm';
export { DiagnosticsPanel } from './probes/DiagnosticsPanel';
export { IsolatedProtocolTestPanel } from './probes/IsolatedProtocolTestPanel';
export { ToastOverlay } from './ToastOverlay';
