/*
 * Checks the byte gains between two readings, with the split continued, restarted or absent.
 */
import { computeThroughputSplitGained } from '.';

const counters = (proxyBytesTotal?: number, directBytesTotal = 10, splitEpoch = 1) => ({
  uplinkTotal: 1,
  downlinkTotal: 1,
  ...(proxyBytesTotal !== undefined && { proxyBytesTotal, directBytesTotal, splitEpoch }),
});

// Within one epoch 100 to 150 gains 50, and a fall from 20 to 10 is held at 0. A new epoch counts
// from zero, so 30 gains 30.
test.each([
  ['the same count', counters(100, 20), counters(150, 10), [50, 0, false]],
  ['a new count', counters(100), counters(30, 10, 2), [30, 10, true]],
  ['no earlier reading', null, counters(30), [30, 10, false]],
  ['an earlier reading without a split', counters(), counters(30), [null, null, null]],
  ['no split now', counters(30), counters(), [null, null, null]],
  ['nothing yet', null, null, [null, null, null]],
])('gains over %s', (_, before, now, [proxyBytesGained, directBytesGained, splitWindowPartial]) => {
  const gain = { proxyBytesGained, directBytesGained, splitWindowPartial };
  expect(computeThroughputSplitGained(before, now)).toEqual(gain);
});
