/*
 * Turns the data of a refused order into a sentence for the member, either straight from the reply
 * or after a trip through route parameters. Both ways end in `openOrderLimitText`, so the wording
 * is the same.
 */
import { asFiniteNumber, asRecord, asText } from '@/utils/common/check';
import { formatRedeemedAt } from '@/utils/plans/redeem';

export const OPEN_ORDER_LIMIT_TEXT = '待付款订单已达上限，请查看原订单或联系客服。';

/** The refusal, as the orders screen's route carries it. */
type OpenOrderLimitParams = { notice: 'limit'; max?: string; nearest?: string };

function readLimit(data: unknown) {
  const facts = asRecord(data);
  return { max: asFiniteNumber(facts?.['maxOpenOrders']), nearest: asText(facts?.['nearestExpiresAt']) };
}

/** Words the data of an "OPEN_ORDER_LIMIT_REACHED" refusal. */
export function openOrderLimitText(data: unknown): string {
  const { max, nearest } = readLimit(data);
  // A count of 0, 2.5 or none gives the general text; 3 is named in the sentence.
  const isCount = max !== null && Number.isInteger(max) && max > 0;
  const limit = isCount ? `最多可同时保留${max}笔待付款订单，请查看原订单或联系客服。` : OPEN_ORDER_LIMIT_TEXT;
  const firstEnd = formatRedeemedAt(nearest);
  return firstEnd ? `${limit}最近到期：${firstEnd}。` : limit;
}

export function openOrderLimitParams(data: unknown): OpenOrderLimitParams {
  const { max, nearest } = readLimit(data);
  // A value that could not be read leaves no key in the route.
  return { notice: 'limit', ...(max !== null && { max: String(max) }), ...(nearest !== null && { nearest }) };
}

export function openOrderLimitTextFromParams({ max, nearest }: { max?: unknown; nearest?: unknown }): string {
  // Route values are text: "3" becomes 3 again, while "2.5" and "-1" count as no limit.
  const maxOpenOrders = typeof max === 'string' && /^\d+$/.test(max) ? Number(max) : null;
  return openOrderLimitText({ maxOpenOrders, nearestExpiresAt: nearest });
}
