import type { JsonRecord } from '@/utils/common/check';
import { logUsageIncrease, type QuotaView } from '@/utils/plans/quota';
import type { DashboardContext } from './context';
import { currentQuotaView } from './derived';

/** Shows a usage reply, asked for during the connection of that epoch. */
export function applyUsage(
  { store, held }: DashboardContext,
  usageData: JsonRecord,
  readingEpoch: number,
  trigger: string,
): QuotaView {
  store.set({ usageData, readingEpoch });
  const view = currentQuotaView(store.get());
  logUsageIncrease(held, view.availableBytes, trigger);
  return view;
}
