import { createSlowProxyDropList } from '.';

test.each([
  ['the third slow one drops the outbound, once', [5_000, 6_000, 7_000, 8_000], [false, false, true, false]],
  ['a quick one begins the count anew', [5_000, 5_000, 4_999, 5_000], [false, false, false, false]],
  ['one that measured nothing does not', [5_000, 5_000, 0, 5_000], [false, false, false, true]],
])('of the samples %s', (_, samples, dropped) => {
  const { recordSlowProxySample } = createSlowProxyDropList();
  expect(samples.map((ms) => recordSlowProxySample('sk6-direct', ms).newlyDropped)).toEqual(dropped);
});
