/*
 * Fetches the products on sale and turns the untyped reply into typed ones. `fetchProducts`
 * returns the reply itself, after it has logged it and told the payment switch of it; the caller
 * passes it to `readProducts`, which accepts a failed reply too and gives an empty list for it.
 */
import { noteProductsOk, noteServerReject } from '@/utils/commerce/payment-switch';
import { PURCHASE_LOCALE } from '@/utils/commerce/purchase';
import { asList, asRecord, asText, asTextOrNumber } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { getSubscriptionProducts, type MemberApiResult, type OrderDraft } from '@/utils/member-api';
import { callWithMemberAuth } from '@/utils/member-auth-retry';
import { purchaseErrorCode } from '@/utils/plans/purchase-error-code';

/**
 * Only `productId` is sure to hold something. Other texts may be empty or null and lists may be
 * empty, so a user of a field must handle that.
 */
export interface SubscriptionProduct extends Pick<OrderDraft, 'productId' | 'planVersion' | 'priceSnapshotId'> {
  displayName: string;
  /** The list price. */
  displayPrice: string | number;
  /** What is charged. */
  paymentAmount: string | number;
  currency: string;
  /** Such as "P1M" or "P2Y". */
  duration: string | null;
  badge: string | null;
  benefitHighlights: string[];
  benefits: { usagePolicy: string | null };
  effectKind: string | null;
  requiresCheckoutPreview: boolean;
  availablePaymentMethods: string[];
  /** "AVAILABLE" when it can be bought. */
  salability: string | null;
}

/**
 * An item that is no text becomes an empty array, which `flatMap` removes, so one bad entry does
 * not spoil the list.
 */
const readTexts = (value: unknown): string[] => asList(value).flatMap((item) => asText(item) ?? []);

function readProduct(item: unknown): SubscriptionProduct | null {
  const facts = asRecord(item);
  const productId = asText(facts?.['productId']);
  // Without an id a product can be neither named nor ordered, so it is dropped. Any other gap is
  // filled in below.
  if (!facts || !productId) return null;
  return {
    productId,
    planVersion: asTextOrNumber(facts['planVersion']),
    priceSnapshotId: asTextOrNumber(facts['priceSnapshotId']),
    displayName: asText(facts['displayName']) ?? '',
    displayPrice: asTextOrNumber(facts['displayPrice']) ?? '',
    paymentAmount: asTextOrNumber(facts['paymentAmount']) ?? '',
    currency: asText(facts['currency']) ?? '',
    duration: asText(facts['duration']),
    badge: asText(facts['badge']),
    benefitHighlights: readTexts(facts['benefitHighlights']),
    benefits: { usagePolicy: asText(asRecord(facts['benefits'])?.['usagePolicy']) },
    effectKind: asText(facts['effectKind']),
    requiresCheckoutPreview: facts['requiresCheckoutPreview'] === true,
    availablePaymentMethods: readTexts(facts['availablePaymentMethods']),
    salability: asText(facts['salability']),
  };
}

/** The products that a good reply lists. An incomplete one does not hide the others. */
export function readProducts({ ok, data }: MemberApiResult): SubscriptionProduct[] {
  return ok ? asList(asRecord(data)?.['items']).flatMap((item) => readProduct(item) ?? []) : [];
}

/** Asks what is on sale, and tells the payment switch what the reply proves. */
export async function fetchProducts(): Promise<MemberApiResult> {
  const result = await callWithMemberAuth((token) => getSubscriptionProducts(token, PURCHASE_LOCALE));
  const { ok, httpStatus } = result;
  const code = purchaseErrorCode(result);
  // Counts what could be read, not what was sent: three items of which one is null are logged as
  // 2.
  const count = readProducts(result).length;
  logApp(ok ? 'info' : 'warn', '[PURCHASE] api.products', { httpStatus, outcome: ok ? 'ok' : code, count });
  // The switch follows the success of the reply, not the count, so a good reply with no products
  // still counts as good.
  if (ok) noteProductsOk();
  else noteServerReject(code, 'products');
  return result;
}
