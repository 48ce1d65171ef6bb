import type { SubscriptionProduct } from '@/utils/commerce/catalog';
import type { MemberSubscription } from '@/utils/plans/subscription';
import type { ShopStatus } from './sale';

export type ShopPageStatus = ShopStatus | 'loading' | 'empty';

export interface ShopState {
  state: ShopPageStatus;
  items: readonly SubscriptionProduct[];
  /** Purchases are switched off, whatever the last load said. */
  isSwitchedOff: boolean;
  subscription: MemberSubscription | null;
  /** The data of the usage reply, for `quotaView` to read. */
  usage: unknown;
  /** Undefined until the first load has ended. */
  tierName: string | null | undefined;
  freeTrafficMb: number | 'loading' | 'failed';
}
