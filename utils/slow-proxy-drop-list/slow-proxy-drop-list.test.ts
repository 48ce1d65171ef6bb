/*
 * Feeds fresh lists with sample times and checks when an outbound is dropped and when it comes
 * back. A sample of 5,000 ms counts as slow, one of 4,999 ms as quick.
 */
import { createSlowProxyDropList } from '.';

test.each([
  ['the third slow one drops the outbound, once', [5_000, 6_000, 7_000, 8_000], [false, false, true, false]],
  ['a quick one begins the count anew', [5_000, 5_000, 4_999, 5_000], [false, false, false, false]],
  ['one that measured nothing does not', [5_000, 5_000, 0, 5_000], [false, false, false, true]],
])('of the samples %s', (_, samples, dropped) => {
  const { recordSlowProxySample } = createSlowProxyDropList();
  expect(samples.map((ms) => recordSlowProxySample('sk6-direct', ms).newlyDropped)).toEqual(dropped);
});

test('a drop lasts a minute or until the network changes, and a mere count is no drop', () => {
  jest.useFakeTimers({ now: 1_000 });
  const list = createSlowProxyDropList();
  const slow = (tag: string, times: number) =>
    Array.from({ length: times }, () => list.recordSlowProxySample(tag, 5_000));
  // Three slow samples drop 'trojan', while two leave 'sk6-direct' merely counted, so only the
  // first may appear among the dropped ones.
  slow('trojan', 3);
  slow('sk6-direct', 2);
  jest.advanceTimersByTime(59_999);
  expect([...list.getDroppedSlowProxiesSync()]).toEqual(['trojan']);
  // At exactly 60,000 ms the drop is over.
  jest.advanceTimersByTime(1);
  expect(list.getSlowProxyDropListSnapshot()).toEqual({});
  slow('trojan', 3);
  list.resetSlowProxyDropListOnNetworkChange();
  expect([...list.getDroppedSlowProxiesSync()]).toEqual([]);
});
