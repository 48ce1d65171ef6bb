import { asRecord, asText, asTextOrNumber } from '@/utils/common/check';
import type { OrderDraft } from '@/utils/member-api';

export const PURCHASE_LOCALE = 'zh-CN';

const DRAFT_FIELDS = ['productId', 'planVersion', 'priceSnapshotId', 'paymentMethod', 'locale'] as const;

export function sameDraft(one: OrderDraft, other: OrderDraft): boolean {
  return DRAFT_FIELDS.every((field) => one[field] === other[field]);
}

/** The draft in a stored record or a preview. Whether it is complete is for the service to judge. */
export function readDraft(value: unknown): OrderDraft {
  const facts = asRecord(value) ?? {};
  return {
    productId: asText(facts['productId']) ?? '',
    planVersion: asTextOrNumber(facts['planVersion']),
    priceSnapshotId: asTextOrNumber(facts['priceSnapshotId']),
    paymentMethod: asText(facts['paymentMethod']) ?? '',
    locale: asText(facts['locale']) ?? '',
  };
}
