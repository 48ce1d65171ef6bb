import { twoDigits } from '@/utils/common/two-digits';
import type { LegacyState } from '../state';

export function formatMinutesToMMSS(seconds: number): string {
  const left = Math.max(0, seconds);
  return `${twoDigits(Math.floor(left / 60))}:${twoDigits(left % 60)}`;
}

/** What the settings tell of the user's tier and of what he may still use. */
export function allowanceTexts({ tierInfo, quotaCountdown }: Pick<LegacyState, 'tierInfo' | 'quotaCountdown'>) {
  const { tierName, downloadLimitMbps, uploadLimitMbps, isThrottled, throttleReason } = tierInfo;
  return {
    tier: tierName,
    speed: downloadLimitMbps > 0 ? `下载 ${downloadLimitMbps}M / 上传 ${uploadLimitMbps}M` : '不限速',
    quotaCountdownText: quotaCountdown.isLimited ? quotaCountdown.displayText || '受限额度' : '未限制',
    throttleText: isThrottled ? throttleReason || '尖峰降速中' : '正常',
  };
}
