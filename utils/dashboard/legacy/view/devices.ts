const PLATFORM_ICONS = new Map([
  ['ios', '🍎'],
  ['macos', '🖥'],
  ['darwin', '🖥'],
  ['windows', '💻'],
  ['tv', '📺'],
  ['androidtv', '📺'],
  ['appletv', '📺'],
]);

export const getPlatformIcon = (platform: string): string => PLATFORM_ICONS.get(platform.toLowerCase()) ?? '📱';

/** How long ago a device connected. The backend's clock may be ahead of the phone's. */
export function formatRelativeTime(connectedAt: number, now = Date.now()): string {
  const seconds = Math.max(0, Math.floor((now - connectedAt) / 1000));
  if (seconds < 60) return `${seconds}秒前`;
  if (seconds < 3600) return `${Math.floor(seconds / 60)}分鐘前`;
  if (seconds < 86_400) return `${Math.floor(seconds / 3600)}小時前`;
  return `${Math.floor(seconds / 86_400)}天前`;
}
