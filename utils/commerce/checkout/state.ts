import type { SubscriptionProduct } from '@/utils/commerce/catalog';
import type { CheckoutPreview } from '@/utils/commerce/purchase';
import type { ShopStatus } from '@/utils/commerce/shop';
import type { MemberSubscription } from '@/utils/plans/subscription';

export interface CheckoutMessage {
  text: string;
  tone: 'error';
  /** Offers the way to the orders, with these route parameters. */
  orders?: Record<string, string>;
  /** Offers to go on paying this order. */
  resume?: number;
}

export interface CheckoutState {
  state: ShopStatus | 'loading';
  item: SubscriptionProduct | null;
  subscription: MemberSubscription | null;
  account: string;
  method: string | null;
  /** The data of the usage reply, read only for a traffic reset. */
  usage: unknown;
  /** A preview, a submit or a resume is under way. */
  submitting: boolean;
  /** Nothing more is bought on this screen: purchases are switched off, or it is being left for the payment. */
  locked: boolean;
  message: CheckoutMessage | null;
  /** What the member is being asked to confirm. */
  preview: CheckoutPreview | null;
  /** Why the service forbids this purchase. It stands until the screen is left. */
  serverBlock: string | null;
}

export const INITIAL_STATE: CheckoutState = {
  state: 'loading',
  item: null,
  subscription: null,
  account: '',
  method: null,
  usage: null,
  submitting: false,
  locked: false,
  message: null,
  preview: null,
  serverBlock: null,
};

export function problem(text: string, offers: Pick<CheckoutMessage, 'orders' | 'resume'> = {}): CheckoutMessage {
  return { text, tone: 'error', ...offers };
}
