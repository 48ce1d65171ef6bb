/*
 * Checks which text a refused payment shows, whether the note on the original order goes with it,
 * and which ids are accepted.
 */
import { createErrorText, PROVIDER_UNKNOWN_TEXT, showsOriginalNote, submittedOrderIdOf } from './provider-errors';

// "0" is a well-formed code without a text, the number 102 is not a string, and "constructor" must
// not reach a property that every object inherits.
test.each([
  ['PAYMENT_PROVIDER_REJECTED', '131', '付款服务暂时无法使用，请稍后再试。', true],
  ['PAYMENT_PROVIDER_REJECTED', '102', '此付款方式暂停服务，请选择其他付款方式。', false],
  ['PAYMENT_PROVIDER_REJECTED', '202', '此付款方式目前无法受理，请稍后再试或选择其他付款方式。', false],
  ['PAYMENT_PROVIDER_REJECTED', '0', PROVIDER_UNKNOWN_TEXT, true],
  ['PAYMENT_PROVIDER_REJECTED', 102, PROVIDER_UNKNOWN_TEXT, true],
  ['PAYMENT_PROVIDER_REJECTED', 'constructor', PROVIDER_UNKNOWN_TEXT, true],
  ['PAYMENT_CREATE_UNKNOWN', '102', PROVIDER_UNKNOWN_TEXT, true],
])("%s with the provider's code %p reads %s", (errorCode, providerErrorCode, text, hasNote) => {
  const data = { errorCode, providerErrorCode };
  expect([createErrorText(data), showsOriginalNote(data)]).toEqual([text, hasNote]);
});

test('only a whole number above zero names an order', () => {
  // Refused ids come back as null and flatten away; 2 ** 53 is just past the safe integers.
  const named = [12, 0, -1, 2.5, '12', 2 ** 53].flatMap((orderId) => submittedOrderIdOf({ orderId }) ?? []);
  expect(named).toEqual([12]);
});
