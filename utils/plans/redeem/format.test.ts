/*
 * Pins how amounts of traffic and spans of time are written, above all at the edges where a unit
 * or the rounding changes. Spans are measured from a fixed moment that is passed in, so the clock
 * plays no part.
 */
import { formatExpiryCountdown, formatRedeemedAt, formatTrafficMb, formatValidDuration } from '.';

// The unit is chosen before rounding: 1023.6 is below 1024 and therefore reads 1024MB, not 1.0GB.
test.each([
  [-3, '0MB'],
  [299.5, '300MB'],
  [1023.6, '1024MB'],
  [1024, '1.0GB'],
  [1024 * 1.25, '1.3GB'],
])('%d MB read %s', (mb, text) => {
  expect(formatTrafficMb(mb)).toBe(text);
});

test.each([
  [59_999, '00:00'],
  [-1, '00:00'],
  [86_399_999, '23:59'],
  [86_400_000, '1d 00:00'],
  [2 * 86_400_000 + 5 * 3_600_000 + 7 * 60_000, '2d 05:07'],
])('%d ms before its end, traffic has %s left', (leftMs, text) => {
  const now = Date.UTC(2026, 0, 1);
  expect(formatExpiryCountdown(new Date(now + leftMs).toISOString(), now)).toBe(text);
});

test.each([
  [0, '已到期'],
  [400, '约 1 秒'],
  [59_600, '约 60 秒'],
  [90_000, '约 2 分钟'],
  [23.6 * 3_600_000, '约 24 小时'],
  [25 * 3_600_000, '约 1 天'],
  [36 * 3_600_000, '约 2 天'],
])('%d ms are roughly "%s"', (leftMs, text) => {
  const now = Date.UTC(2026, 0, 1);
  expect(formatValidDuration(new Date(now + leftMs).toISOString(), now)).toBe(text);
});

// The date is built from local parts, so the test holds in any time zone.
test('times are those of the phone, and what is no time is not shown', () => {
  expect(formatRedeemedAt(new Date(2026, 2, 7, 9, 5).toISOString())).toBe('2026/03/07 09:05');
  expect([formatRedeemedAt(null), formatRedeemedAt('soon'), formatExpiryCountdown('soon')]).toEqual(['', '', '']);
});
