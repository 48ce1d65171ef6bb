/** An order's id in outside data. Zero, a negative number and a fraction name no order. */
export function asOrderId(value: unknown): number | null {
  return typeof value === 'number' && Number.isSafeInteger(value) && value > 0 ? value : null;
}
