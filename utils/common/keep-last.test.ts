/*
 * Checks that keepLast compares inputs by identity and holds one result only.
 */
import { keepLast } from './keep-last';

test('a result lasts for as long as every input is the very same', () => {
  const list = [1];
  const pairOf = keepLast((...inputs: [number[], number]) => ({ inputs }));
  const first = pairOf(list, NaN);
  expect(pairOf(list, NaN)).toBe(first);
  // The last two differ only in the sign of zero, which Object.is tells apart.
  for (const inputs of [[[1], NaN], [list, 0], [list, -0]] as [number[], number][]) {
    expect(pairOf(...inputs).inputs).toEqual(inputs);
  }
  expect(pairOf(list, NaN)).not.toBe(first);
});
