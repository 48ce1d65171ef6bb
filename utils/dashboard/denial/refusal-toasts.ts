/*
 * Logs refusals and shows their toasts, holding back repeats with one flag for the concurrent
 * limit and one for forbidden answers. A newly issued ticket frees the first flag only; a first
 * connect or a closed tunnel frees both. The resets that come from events work only after start
 * has subscribed.
 */
import { stopAll, type Stop } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import { CONCURRENT_LIMIT_TOAST } from '@/utils/member-api';
import type { DashboardContext } from '../context';

const RT_FORBIDDEN_TOASTS = new Map([
  ['DEVICE_LIMIT_EXCEEDED', '已登录的设备数已达套餐上限，请到「账号与装置」移除不用的设备'],
  ['DEVICE_POLICY_RESTRICTED', '此设备不在当前套餐可用的设备内'],
]);
const RT_FORBIDDEN_DEFAULT_TOAST = '节点拒绝了这次连接的授权，请稍后再试或换一个服务器';

/** Tells the member of a refused ticket. What the app asked for by itself is told only once in a session. */
export function createRefusalToasts({ inputs, events }: DashboardContext) {
  let concurrentLimitToastShown = false;
  let forbiddenToastShown = false;

  /** The limit is no longer reached, so the next time is news again. */
  function noteTicketIssued(): void {
    concurrentLimitToastShown = false;
  }

  function forget(): void {
    concurrentLimitToastShown = false;
    forbiddenToastShown = false;
  }

  return {
    noteTicketIssued,

    noteMemberConcurrentLimit(path: 'connect' | 'switch' | 'refresh'): void {
      // Only 'refresh' heeds the flag, but the other paths set it too: after a toast on 'connect',
      // the next 'refresh' is logged without one.
      const isShown = path !== 'refresh' || !concurrentLimitToastShown;
      concurrentLimitToastShown = true;
      logApp('warn', `[VPN635] concurrent_limit path=${path} action=stop_retry toast=${isShown ? 1 : 0}`);
      if (isShown) inputs.get().showToast(CONCURRENT_LIMIT_TOAST, 'error');
    },

    noteForbidden(code: string): void {
      logApp('warn', `[VPN635] forbidden code=${code || '-'} toast=${forbiddenToastShown ? 0 : 1}`);
      // One flag serves all codes, so a second refusal stays silent even if its code differs from
      // the first.
      if (forbiddenToastShown) return;
      forbiddenToastShown = true;
      inputs.get().showToast(RT_FORBIDDEN_TOASTS.get(code) ?? RT_FORBIDDEN_DEFAULT_TOAST, 'error');
    },

    start: (): Stop =>
      stopAll(
        events.on('rebuildBegan', ({ road }) => road === 'first_connect' && forget()),
        events.on('closed', forget),
        events.on('opened', ({ road }) => road === 'ticket_refresh' && noteTicketIssued()),
      ),
  };
}

export type RefusalToasts = ReturnType<typeof createRefusalToasts>;
