import { normalizeSiteFamily } from '.';

test.each([
  [undefined, 'unknown'],
  ['', 'unknown'],
  ['x.com', 'x.com'],
  ['WWW.YouTube.com.', 'youtube.com'],
  ['youtubei.googleapis.com', 'googleapis.com'],
  ['Netflix.com.', 'netflix.com'],
])('the family of %s is %s', (host, family) => {
  expect(normalizeSiteFamily(host)).toBe(family);
});
