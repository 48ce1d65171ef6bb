/*
 * Checks the names and regions shown to members with tables of node rows, among them blank, oddly
 * spaced and non-text fields, internal codes and no row at all.
 */
import { getPublicNodeDisplayName, getPublicNodeRegionName } from './public-name';

test.each([
  [{ publicName: ' ', public_name: '  東京   高速 ', region: 'hk' }, '東京 高速'],
  [{ displayName: 'JP', name: 'x' }, '日本'],
  [{ region: '香港 九龍', name: 'hk-12' }, '香港'],
  [{ region: 'tw', name: 'Taipei' }, '台灣'],
  [{ region: 'hk-12', name: '節點 HK-12' }, '香港'],
  [{ name: 'zz-7' }, '所選節點'],
  [{ name: 'sg' }, '新加坡'],
  [{ name: 'Frankfurt  1', region: 'de' }, 'Frankfurt 1'],
  [{ name: '海外加速', region: '海外' }, '海外加速'],
  [{ name: 7 }, '所選節點'],
  [null, '所選節點'],
])('%j is shown as %s', (node, name) => {
  expect(getPublicNodeDisplayName(node)).toBe(name);
});

// "us-3" gives null although "US" is known, because an internal code is refused before any lookup.
test.each([
  ['US', '美國'],
  ['美国西部', '美國'],
  ['深圳', '深圳'],
  ['us-3', null],
  ['Berlin', null],
  [undefined, null],
])('the region %j is %s', (region, name) => {
  expect(getPublicNodeRegionName({ region })).toBe(name);
});
