/*
 * Pins how prices are shortened and plan lengths worded, including input that must pass through
 * unchanged.
 */
import { durationText, durationUnit, formatPrice } from './price';

test('a price loses its trailing zeros, and a missing one never reads as free', () => {
  expect(['30.00', '19.90', 100, '面议', ''].map(formatPrice)).toEqual(['30', '19.9', '100', '面议', '']);
});

// "P02Y" differs because the unit is read as a number while the sentence keeps the digits as
// written.
test.each([
  ['P1M', '月', '1个月'],
  ['P12M', '12月', '12个月'],
  ['P1Y', '年', '1年'],
  ['P02Y', '2年', '02年'],
  ['P30D', '', 'P30D'],
  ['P1Y6M', '', 'P1Y6M'],
  [null, '', ''],
])('the length %s is "%s" behind a price and "%s" in a sentence', (duration, unit, text) => {
  expect([durationUnit(duration), durationText(duration)]).toEqual([unit, text]);
});
