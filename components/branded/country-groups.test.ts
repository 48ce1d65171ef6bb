/*
 * Runs node names, flags and regions through the country matching, and the resulting countries
 * through the grouping. The tables take the edges of the matching and of the number stripping row
 * by row; the last block sends one list of five nodes through different searches and modes.
 * Pictures are compared with the entries of keloFlags themselves.
 */
import { keloFlags } from './assets';
import {
  buildKeloCountryGroups,
  keloCountryGroupKey,
  keloFlagAsset,
  keloFlagCode,
  keloGroupFlagAsset,
  keloStripTrailingNumber,
} from './country-groups';

// In "HK-01" the abbreviation ends at the hyphen, while in "HK01" a digit follows at once and
// nothing matches. "Hong Kong US" fits two countries, and the earlier entry wins.
test.each([
  [{ name: 'HK-01' }, 'hk'],
  [{ name: 'hk 01' }, 'hk'],
  [{ name: 'HK01' }, null],
  [{ name: 'Hong Kong US' }, 'hk'],
  [{ name: 'HongKong' }, 'hk'],
  [{ name: 'losangeles' }, null],
  [{ name: 'ProUS 2' }, 'us'],
  [{ name: 'Nexus 3' }, null],
  [{ name: 'Germany North 1' }, null],
  [{ name: 'GB节点' }, 'uk'],
  [{ name: 'Frankfurt 2', flag: '🇩🇪' }, null],
  [{ name: '节点 1', flag: '🇻🇳' }, 'vn'],
  [{ name: '会员节点', region: '東京' }, 'jp'],
  [{ name: '台北 01', flag: '🇺🇸' }, null],
  [{ name: 'US 1', flag: '🇹🇼' }, null],
  [undefined, null],
])('the flag of %j is %j', (node, code) => {
  expect(keloFlagCode(node)).toBe(code);
  // A null code has to come back as null, since toBe would not accept undefined for it.
  expect(keloFlagAsset(node)).toBe(code && keloFlags[code as keyof typeof keloFlags]);
});

test.each([
  ['Node 1 2', 'Node 1'],
  ['东京 #3', '东京'],
  [' Oslo-_ 07 ', 'Oslo'],
  ['2024', '2024'],
  ['A1B', 'A1B'],
])('%j without its trailing number is %j', (name, short) => {
  expect(keloStripTrailingNumber(name)).toBe(short);
});

test('an unknown country forms a group of its name, or joins the others', () => {
  const node = { name: 'Frankfurt 2', flag: '🇩🇪' };
  expect(keloCountryGroupKey(node)).toEqual({ key: 'name:Frankfurt', name: 'Frankfurt', code: null });
  expect(keloCountryGroupKey(node, 'other')).toEqual({ key: 'other', name: '其他', code: null });
  expect(keloCountryGroupKey({ name: '台北 01' })).toEqual({ key: 'tw', name: '台湾', code: null });
});

describe('groups', () => {
  const nodes = [
    { name: 'Oslo 1' },
    { name: 'HK 1', sub: 'Kowloon' },
    { name: '香港 2' },
    { name: 'JP 1' },
    { name: '香港 3' },
  ];
  // Left out, the mode arrives as undefined, so the default of the function applies.
  const names = (query: string, mode?: 'other') =>
    buildKeloCountryGroups(nodes, { query, mode }).map((group) => [
      group.name,
      group.visibleNodes.map((node) => node.name),
      group.multi,
    ]);

  test('keep the order of their first nodes, the unknown ones last', () => {
    expect(names('', 'other')).toEqual([
      ['香港', ['HK 1', '香港 2', '香港 3'], true],
      ['日本', ['JP 1'], false],
      ['其他', ['Oslo 1'], false],
    ]);
    expect(names('').map(([name]) => name)).toEqual(['Oslo', '香港', '日本']);
  });

  test('a search shows a whole group by its name, else the nodes that match', () => {
    expect(names(' 香港 ')).toEqual([['香港', ['HK 1', '香港 2', '香港 3'], true]]);
    // The text is found in the sub of one node; multi stays true because the group still holds
    // three.
    expect(names('kowl')).toEqual([['香港', ['HK 1'], true]]);
    expect(names('nowhere')).toEqual([]);
  });

  test('carry the flag of their country', () => {
    expect(buildKeloCountryGroups(nodes).map(keloGroupFlagAsset)).toEqual([null, keloFlags.hk, keloFlags.jp]);
  });
});
