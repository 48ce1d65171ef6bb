/*
 * Pins down which replies the announcement parser accepts and the exact reason and detail it gives
 * for each refusal. The builders start from a valid envelope and change one thing, so a failing
 * case points at one rule.
 */
import { parseAnnouncementResponse } from './reply';

const serverTime = '2026-03-01T08:00:00Z';
/**
 * Valid at its edges: 29 February exists in 2028, the fraction has one digit, and the spaces and
 * line break around the texts must survive parsing.
 */
const good = { id: 7, revision: 2, title: ' 维护 ', body: '今晚\n', publishedAt: '2028-02-29T07:00:00.5Z', expiresAt: null };

/** As it comes over the wire: what is undefined is left out. */
const parse = (body: unknown, status = 200) => parseAnnouncementResponse(status, JSON.parse(JSON.stringify(body)));
const withData = (change: object) => ({ code: 0, data: { serverTime, announcement: good, ...change } });
const withField = (change: object) => withData({ announcement: { ...good, ...change } });

it('keeps the six fields as they came, and takes null for no announcement', () => {
  expect(parse(withField({ link: 'x' }))).toEqual({ kind: 'present', serverTime, announcement: good });
  expect(parse(withData({ announcement: null }))).toEqual({ kind: 'absent', serverTime });
  expect(parse(withData({}), 201)).toEqual({ kind: 'fail', reason: 'http', detail: 'status=201' });
});

// Two rows expect the detail `body`: the first is the envelope itself, the later one the
// announcement's text. The row index in the test name tells them apart. A field set to undefined
// is dropped by the JSON round trip, which makes it missing and not null.
it.each([
  ['shape', 'body', []],
  ['code', 'code=0', { ...withData({}), code: '0' }],
  ['shape', 'data', { code: 0, data: null }],
  ['date', 'serverTime', withData({ serverTime: '2026-03-01T08:00:00+08:00', announcement: null })],
  ['shape', 'announcement-missing', withData({ announcement: undefined })],
  ['shape', 'announcement', withData({ announcement: [good] })],
  ['shape', 'id', withField({ id: 0 })],
  ['shape', 'id', withField({ id: '7' })],
  ['shape', 'revision', withField({ revision: 1.5 })],
  ['shape', 'title', withField({ title: '  ' })],
  ['shape', 'body', withField({ body: '\n' })],
  ['date', 'publishedAt', withField({ publishedAt: '2026-03-01T08:00:00.1234Z' })],
  ['date', 'publishedAt', withField({ publishedAt: '2026-02-30T08:00:00Z' })],
  ['shape', 'expiresAt-missing', withField({ expiresAt: undefined })],
  ['date', 'expiresAt', withField({ expiresAt: '2026-13-01T08:00:00Z' })],
])('refuses with %s %s (%#)', (reason, detail, body) => {
  expect(parse(body)).toEqual({ kind: 'fail', reason, detail });
});
