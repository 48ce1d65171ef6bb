import { shareFile } from '@/platform/share';
import { playService } from '@/tests/fixtures/played-service';
import { contents, failing } from '@/tests/platform/files';
import { systemClock } from '@/utils/common/clock';
import { setGlobalToastManager } from '@/utils/notices/toast';
import { createNavigationFilter } from './navigation-filter';
import { createMessageHandler } from './page-messages';
import { shareQrImage } from './qr-image';
import { classifyCashierNav, classifyQrSrc, urlHost } from './urls';

jest.mock('@/platform/share', () => ({ shareFile: jest.fn(async () => {}) }));

const PAGE = 'https://pay.test';
const LIMIT = 4_194_304;
const dataUrl = (length: number) => 'data:image/png;base64,'.padEnd(length, 'A');
const savedSizes = () => [...contents].flatMap(([path, bytes]) => (path.startsWith('cache/') ? [bytes.length] : []));

beforeEach(() => {
  jest.useFakeTimers();
  jest.clearAllMocks();
  contents.clear();
  failing.clear();
});

test.each([
  ['about:blank', null],
  ['HTTP://Pay.test:8080/x', null],
  ['WalletPay://pay?token=secret', 'walletpay'],
  ['intent://pay#Intent;scheme=https;end', 'intent'],
  ['javascript:location="https://pay.test"', 'javascript'],
  ['https:///no-host', 'https'],
  [`${'a'.repeat(30)}://x`, 'a'.repeat(24)],
  ['//pay.test', 'invalid'],
])('the address %s is refused as %s', (url, host) => {
  expect(classifyCashierNav(url)).toEqual(host === null ? { kind: 'allow' } : { kind: 'blocked', host });
});

test.each([
  ['DATA:image/svg+xml;base64,AAAA', null, 'data'],
  ['data:text/html;base64,AAAA', PAGE, 'unsupported'],
  ['file:///data/secret.png', PAGE, 'unsupported'],
  ['https://PAY.test:443/qr.png', PAGE, 'download'],
  ['https://pay.test/qr.png', `${PAGE}:8443`, 'blocked'],
  ['http://pay.test/qr.png', PAGE, 'blocked'],
  ['https://pay.test@other.test/qr.png', PAGE, 'blocked'],
  ['https://pay.test/qr.png', null, 'blocked'],
  ['http://filesystem.local./data/a.log', 'http://filesystem.local.', 'blocked'],
])('the picture %s on %s is %s', (src, origin, kind) => {
  expect(classifyQrSrc(src, origin)).toBe(kind);
});

test('the log gets a host without its user, port and path', () => {
  expect(['https://me:secret@Pay.test:8443/o?key=1', 'about:blank'].map(urlHost)).toEqual(['pay.test', null]);
});

test('only a web page in the top frame changes whose pictures may be fetched', () => {
  const filter = createNavigationFilter(() => {});
  filter.allowNavigation('https://bank.test/pay', true);
  filter.allowNavigation('https://advert.test/', false);
  filter.allowNavigation('about:blank', true);
  filter.allowNavigation('walletpay://other.test', true);
  expect(filter.pageOrigin()).toBe('https://bank.test');
});

test('a picture is saved up to the limit, and not beyond it', async () => {
  const { faults } = playService();
  faults.set(`${PAGE}/large.png`, { body: new Uint8Array(LIMIT + 1) });
  expect(await shareQrImage(dataUrl(LIMIT + 1), PAGE)).toBe('too_large');
  expect(await shareQrImage(`${PAGE}/large.png`, PAGE)).toBe('too_large');
  expect(savedSizes()).toEqual([]);

  expect(await shareQrImage(dataUrl(LIMIT), PAGE)).toBe('shared');
  expect(savedSizes()).toEqual([3_145_711]);
  expect(jest.mocked(shareFile).mock.calls).toEqual([
    [`file:///cache/kelo-qr-${Date.now()}.png`, { mimeType: 'image/png', title: '保存二维码' }],
  ]);
});

test('every failure is told and leaves the next press free; other messages and presses during a share are ignored', async () => {
  const { faults } = playService();
  const toast = jest.fn();
  setGlobalToastManager(toast);
  const handle = createMessageHandler(() => PAGE, systemClock);
  const press = (src: unknown) => handle(JSON.stringify({ t: 'img', src }));

  await Promise.all([handle('{'), handle('null'), handle(JSON.stringify({ t: 'ad', src: dataUrl(30) })), press(7)]);
  expect(toast).not.toHaveBeenCalled();

  faults.set(`${PAGE}/gone.png`, { status: 404, body: 'no such picture' });
  faults.set(`${PAGE}/stalls.png`, { transport: 'stall' });
  await press(`${PAGE}/gone.png`);
  await Promise.all([press(`${PAGE}/stalls.png`), press(dataUrl(30)), jest.advanceTimersByTimeAsync(30_000)]);
  failing.add('open');
  await press(dataUrl(30));
  expect(toast.mock.calls).toEqual(Array(3).fill(['二维码保存失败，请直接截图', 'error']));
  expect(shareFile).not.toHaveBeenCalled();

  failing.clear();
  await press(dataUrl(30));
  expect(shareFile).toHaveBeenCalledTimes(1);
});
