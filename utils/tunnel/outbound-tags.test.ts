import { mapTagToProtocolFamily, tagToCanonicalSubOutbound } from './outbound-tags';

test.each([
  [' sk6-direct ', 'sk6-direct', 'sk6'],
  ['sk6-ws-cdn', 'sk6-ws-cdn', 'sk6'],
  ['sk6-anytls-2', 'sk6-anytls', 'sk6'],
  ['sk6-anytls2', null, null],
  ['SK6-DIRECT', null, null],
  ['vless-fb-w3-ge', 'vless-fb', 'vless'],
  ['vless-fb-n1', 'vless-fb', 'vless'],
  ['vless-fb-b-1', 'vless-fb', 'vless'],
  ['vless-fb-p9', 'vless-fb', 'vless'],
  ['reality-7', null, 'vless-reality'],
  ['trojan', null, 'trojan'],
  ['trojan-ge-1', null, 'trojan'],
  ['hy2', null, 'hysteria2'],
  ['hy2-ge-4', null, 'hysteria2'],
  ['hysteria2x', null, null],
  ['  ', null, null],
  [null, null, null],
])('the tag %j stands for the leg %j of the family %j', (tag, leg, family) => {
  expect(tagToCanonicalSubOutbound(tag)).toBe(leg);
  expect(mapTagToProtocolFamily(tag)).toBe(family);
});
