/**
 * Builds the price list and answers what the rest of the shop asks of a product: whether it resets
 * the quota, and how many days it adds. Each call for the list makes new objects, so one shop's
 * prices can be altered without touching another's.
 */
export const CURRENCY = 'CNY';

/** One item of the price list, as it is sent. */
export interface Product {
  productId: string;
  planVersion: number;
  priceSnapshotId: string;
  displayName: string;
  displayPrice: string;
  paymentAmount: string;
  currency: string;
  duration?: string;
  badge?: string;
  benefitHighlights?: string[];
  benefits: { usagePolicy: string };
  effectKind: string;
  requiresCheckoutPreview: boolean;
  availablePaymentMethods?: string[];
  salability: string;
}

export const isReset = ({ effectKind }: Product) => effectKind === 'PERIOD_QUOTA_RESET';

/**
 * P1M gives 30 days and P2Y gives 730. A missing duration, or one in another form such as P7D,
 * gives 0.
 */
export function daysOf({ duration = '' }: Product): number {
  const [, count = 0, unit] = /^P(\d+)([MY])$/.exec(duration) ?? [];
  return Number(count) * (unit === 'Y' ? 365 : 30);
}

/**
 * Starts from a subscription plan; `rest` is laid over it last, so a reset can replace the effect
 * and the highlights.
 */
function product(productId: string, displayName: string, price: string, rest: Partial<Product>): Product {
  return {
    productId,
    planVersion: 1,
    priceSnapshotId: `price-${productId.toLowerCase()}-1`,
    displayName,
    displayPrice: price,
    paymentAmount: price,
    currency: CURRENCY,
    benefitHighlights: ['每期 150 GB 流量', '全部线路', '最多 3 台装置'],
    benefits: { usagePolicy: 'ACCOUNT_PERIOD_QUOTA_V1' },
    effectKind: 'SUBSCRIPTION_EXTENSION',
    requiresCheckoutPreview: false,
    availablePaymentMethods: ['ALIPAYH5', 'WECHAT'],
    salability: 'AVAILABLE',
    ...rest,
  };
}

export function createProducts(): Product[] {
  return [
    product('MONTHLY', '月付套餐', '28.00', { duration: 'P1M' }),
    product('YEARLY', '年付套餐', '238.00', { duration: 'P1Y', badge: '推荐' }),
    product('TWO_YEAR', '两年套餐', '398.00', { duration: 'P2Y' }),
    product('TRAFFIC_RESET', '流量重置包', '12.00', {
      benefitHighlights: ['恢复当期全部流量'],
      effectKind: 'PERIOD_QUOTA_RESET',
      requiresCheckoutPreview: true,
    }),
  ];
}
