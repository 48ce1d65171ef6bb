/*
 * Holds the Chinese texts about routing modes and works out which mode a screen shows.
 */
import type { RoutingMode } from './rules';

export const CONNECTION_MODE_TITLE = '连接模式';

/**
 * Typed as a Record over RoutingMode, so a mode added there does not compile until it has its
 * texts here.
 */
export const ROUTING_MODE_COPY: Readonly<Record<RoutingMode, { name: string; description: string; switched: string }>> =
  {
    smart: {
      name: '智能模式',
      description: '绕过大多数本地网络。',
      switched: '已切换至智能模式，绕过大多数本地网络。',
    },
    global: {
      name: '全局模式',
      description: '所有均通过 VPN 传输。',
      switched: '已切换至全局模式，所有均通过 VPN 传输。',
    },
  };

export const MODE_SWITCHING_TOAST = '正在切换模式…';
export const MODE_SWITCH_FAILED_RESTORED = '切换失败，已恢复原模式';
export const MODE_SWITCH_FAILED_DISCONNECTED = '切换失败，连接已断开';
export const MODE_NEXT_CONNECT_HINT = '下次连接生效';
export const MODE_BUSY_TOAST = 'VPN 操作进行中，请稍候';

/** The mode that the screens show: that of the running tunnel, else the member's choice. */
export function displayedRoutingMode(
  connected: boolean,
  effective: RoutingMode | null,
  preferred: RoutingMode,
): RoutingMode {
  // Without a connection a leftover effective mode is ignored; connected with a null one, the
  // setting stands in.
  return connected ? (effective ?? preferred) : preferred;
}
