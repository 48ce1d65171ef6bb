/*
 * Gives products and payment methods the names that members see. A listed name is looked up by id
 * and version together, and `productName` falls back to a generic name by id alone, then to one
 * for any product.
 */
import type { SubscriptionProduct } from './products';

type PlanVersion = SubscriptionProduct['planVersion'];

/** Display names by `productNameKey`. */
export type ProductNames = ReadonlyMap<string, string>;

export const PRODUCT_NAME_FALLBACK: ReadonlyMap<string, string> = new Map([
  ['MONTHLY', '月付套餐'],
  ['YEARLY', '年付套餐'],
  ['TWO_YEAR', '两年套餐'],
  ['TRAFFIC_RESET', '流量重置包'],
]);

export const PAY_METHOD_LABEL: ReadonlyMap<string, string> = new Map([
  ['ALIPAYH5', '支付宝'],
  ['WECHAT', '微信支付'],
]);

export function payMethodLabel(method: string): string {
  return PAY_METHOD_LABEL.get(method) ?? method;
}

/**
 * YEARLY in version 2 gives "YEARLY@2". The map is written and read through this one function, so
 * both sides agree on the form.
 */
export function productNameKey(productId: string, planVersion: PlanVersion): string {
  return `${productId}@${planVersion}`;
}

export function productNames(products: readonly SubscriptionProduct[]): ProductNames {
  return new Map(products.map((one) => [productNameKey(one.productId, one.planVersion), one.displayName]));
}

export function genericProductName(productId: string | null): string {
  return PRODUCT_NAME_FALLBACK.get(productId ?? '') ?? '会员套餐';
}

/** An order of an older version of a plan does not take the name that the plan has now. */
export function productName(names: ProductNames, productId: string, planVersion: PlanVersion = null): string {
  // `||` and not `??`, because a product listed without a name is in the map with an empty one.
  return (planVersion !== null && names.get(productNameKey(productId, planVersion))) || genericProductName(productId);
}
