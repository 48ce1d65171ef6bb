/*
 * Checks the browser versions of the device layer (storage, files, HTTP, alerts, links and the
 * engine) without the app's screens. Each test has `openDevicePage` bundle the modules it names,
 * calls them inside the page and compares the returned values in the test's process. The browser
 * is shared, but each page gets a new profile, so stored data does not pass from one test to the
 * next, while a reload within a test keeps it. The HTTP and link tests also start a small local
 * service, whose origin must be in the page before its script loads.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { Browser } from 'playwright-core';
import type * as AlertFile from '@/platform/alert';
import type * as FilesFile from '@/platform/files';
import type * as HttpFile from '@/platform/http';
import type * as NativeFile from '@/platform/native-modules';
import type * as NetworkFile from '@/platform/network-state';
import type * as OpenUrlFile from '@/platform/open-url';
import type * as SecureFile from '@/platform/secure-store';
import type { BrowserEngineControl } from '@/platform/native-modules.web';
import { listen } from '@/tools/service/server';
import { openDevicePage } from './device-page';
import { launchChromium } from './launch';

/**
 * Describes every module used below, but a page holds only those named in its `openDevicePage`
 * call; the others are undefined there.
 */
declare const device: {
  alert: typeof AlertFile;
  files: typeof FilesFile;
  http: typeof HttpFile;
  'native-modules': typeof NativeFile;
  'network-state': typeof NetworkFile;
  'open-url': typeof OpenUrlFile;
  'secure-store': typeof SecureFile;
};

declare const veltraneEngine: BrowserEngineControl;

/**
 * Filled by `before`, so it may be used inside the tests but not while they are being registered.
 */
let browser: Browser;
before(async () => void (browser = await launchChromium()));
after(() => browser.close());

void test('secrets are kept sealed, in call order, over a reload', async () => {
  const page = await openDevicePage(browser, ['secure-store']);
  const first = await page.evaluate(async () => {
    const { secureStore } = device['secure-store'];
    // None of the calls is awaited before the next, so the read must return the second value. This
    // fails if a later call can overtake an earlier one.
    const calls = [secureStore.set('token', 'first'), secureStore.set('token', 'secret-值'), secureStore.get('token')];
    const [, , read] = await Promise.all(calls);
    return [read, await secureStore.get('absent')];
  });
  assert.deepEqual(first, ['secret-值', null]);

  await page.reload();
  const kept = await page.evaluate(async () => {
    // Opens the store's own database behind its back, to see what is really kept. Without a
    // version number, the existing one is opened as it is.
    const database = await new Promise<IDBDatabase>((resolve) => {
      const request = indexedDB.open('veltrane');
      request.onsuccess = () => resolve(request.result);
    });
    const all = (store: string) =>
      new Promise<unknown[]>((resolve) => {
        const request = database.transaction(store).objectStore(store).getAll();
        request.onsuccess = () => resolve(request.result as unknown[]);
      });
    const [key] = (await all('keys')) as CryptoKey[];
    // Local storage holds base64, which `atob` turns into one character per byte. Searching for
    // `secret` works because that part of the value is plain ASCII. This has to be read before the
    // deletion below.
    const sealed = Object.values<string>({ ...localStorage }).map(atob);
    const { secureStore } = device['secure-store'];
    const value = await secureStore.get('token');
    await secureStore.delete('token');
    return {
      value,
      deleted: await secureStore.get('token'),
      extractable: key?.extractable,
      readable: sealed.map((bytes) => bytes.includes('secret')),
      storage: JSON.stringify({ ...localStorage, ...sessionStorage }),
    };
  });
  // The single `false` also proves that one sealed value was stored. `{}` means that the deletion
  // left nothing in local or session storage, and the key cannot be exported by page scripts.
  assert.deepEqual(kept, { value: 'secret-值', deleted: null, extractable: false, readable: [false], storage: '{}' });
});

void test('files grow, are read in parts, and survive a reload', async () => {
  const page = await openDevicePage(browser, ['files']);
  await page.evaluate(async () => {
    const { files } = device.files;
    await files.makeDirectory('documents', 'logs');
    const log = await files.open('documents', 'logs/app.log');
    // Not awaited one by one, and together longer than one part of the database.
    await Promise.all(['a', 'b', 'c'].map((letter) => log.write(new TextEncoder().encode(letter.repeat(50_000)))));
    await files.writeText('documents', 'logs/old.log', 'x'.repeat(200_000));
    // Writes a short text over 200,000 characters; reading it back must show no remainder of the
    // longer one.
    await files.writeText('documents', 'logs/old.log', 'short 短');
    // The directory `logs/deep` was not made beforehand. Its file must not turn up in the listing
    // of `logs`.
    await files.writeText('documents', 'logs/deep/other.log', '');
  });
  await page.reload();
  const found = await page.evaluate(async () => {
    const { files } = device.files;
    const log = await files.open('documents', 'logs/app.log');
    // The three writes lie end to end: a fills 0 to 49,999, b up to 99,999 and c up to 149,999.
    // Four bytes from 99,998 are therefore `bbcc`, which also proves the order of the writes.
    log.offset = 99_998;
    const middle = new TextDecoder().decode(await log.read(4));
    // One byte is left here, so a read of 100 returns 1 and moves the offset to 150,000, the end
    // of the file.
    log.offset = 149_999;
    const end = (await log.read(100)).length;
    const names = await files.list('documents', 'logs');
    const old = await files.readText('documents', 'logs/old.log');
    // Comes after the listing and the reading, which still need the file, and before the checks of
    // what exists.
    await files.delete('documents', 'logs/old.log');
    return {
      middle,
      end,
      size: log.size,
      offset: log.offset,
      names,
      old,
      exists: await Promise.all(['logs', 'logs/old.log', 'log'].map((path) => files.exists('documents', path))),
      absent: [await files.size('documents', 'none'), await files.list('cache', 'logs')],
    };
  });
  // `log` does not exist although `logs` does: a path must match whole, not as a prefix. A missing
  // file has the size null, and a missing directory lists as empty instead of failing.
  assert.deepEqual(found, {
    middle: 'bbcc',
    end: 1,
    size: 150_000,
    offset: 150_000,
    names: ['app.log', 'old.log'],
    old: 'short 短',
    exists: [true, false, false],
    absent: [null, []],
  });
});

void test('every host is asked of the local service, and failures are told apart', async (t) => {
  // Port 0 lets the system choose a free one. The handler returns a reply, or just the name of a
  // fault to simulate.
  const service = await listen(0, async ({ host, path, query, method, body, header }) => {
    if (path === '/moved') return { status: 302, headers: { location: 'https://other.test/here' } };
    // The cast only satisfies the type; at run time the name is whatever follows `/fault/`, such
    // as `reset`.
    if (path.startsWith('/fault/')) return path.slice('/fault/'.length) as 'dns';
    // Never answered, so only the caller's abort can end this request.
    if (path === '/slow') return new Promise(() => undefined);
    const told = { host, path, query: [...query], method, body, scheme: header('x-forwarded-proto') };
    return { status: host === 'refuses.test' ? 503 : 200, body: told, headers: { 'retry-after': '7' } };
  });
  t.after(service.close);
  const page = await openDevicePage(browser, ['http'], { veltraneServiceOrigin: service.origin });
  const outcome = await page.evaluate(async () => {
    const { httpRequest, HttpFailure } = device.http;
    // Turns each outcome into one plain value, a status or the kind of failure, so that it can
    // leave the page and be compared.
    const failure = (url: string, options?: HttpFile.HttpRequest) =>
      httpRequest(url, options).then(
        ({ status }) => status,
        (error: unknown) => (error instanceof HttpFailure ? error.kind : String(error)),
      );
    // A 503 is an answer and not a failure: the promise resolves with `ok` false. The port, the
    // encoded path and the query must survive the detour through the local service.
    const reply = await httpRequest('http://refuses.test:8080/a%20b?c=1', {
      method: 'POST',
      body: '{"d":2}',
      cleartext: true,
    });
    // The redirect is followed by default, and `url` must name the final address rather than that
    // of the local service.
    const moved = await httpRequest('https://api.test/moved');
    const abort = new AbortController();
    setTimeout(() => abort.abort(), 50);
    const { status, ok, url } = reply;
    return {
      reply: [status, ok, url, reply.header('retry-after'), await reply.json(), (await reply.text()).length > 0],
      moved: moved.url,
      failures: await Promise.all([
        failure('https://api.test/moved', { redirect: 'error' }),
        failure('https://api.test/slow', { signal: abort.signal }),
        ...['dns', 'refused', 'timeout', 'reset', 'tls', 'drop'].map((fault) => failure(`https://api.test/fault/${fault}`)),
      ]),
    };
  });
  const sent = { method: 'POST', body: { d: 2 }, scheme: 'http' };
  const told = { host: 'refuses.test', path: '/a%20b', query: [['c', '1']], ...sent };
  // The first two failures come from the options, a forbidden redirect and an abort. The six
  // faults follow in the order asked: five keep their name as the kind, while `drop` is reported
  // as `network`.
  assert.deepEqual(outcome, {
    reply: [503, false, 'http://refuses.test:8080/a%20b?c=1', '7', told, true],
    moved: 'https://other.test/here',
    failures: ['redirect', 'aborted', 'dns', 'refused', 'timeout', 'reset', 'tls', 'network'],
  });
});

void test('an alert is a dialog that keyboard and screen reader find', async () => {
  const page = await openDevicePage(browser, ['alert']);
  // The promise settles only when the alert is answered, so callers keep it, act on the dialog and
  // await it afterwards.
  const show = () =>
    page.evaluate(() =>
      device.alert.showAlert('登录已失效', '请重新登录', [
        { key: 'later', label: '稍后', style: 'cancel' },
        { key: 'login', label: '登录' },
      ]),
    );
  const dialog = page.getByRole('alertdialog', { name: '登录已失效', description: '请重新登录' });

  const chosen = show();
  await dialog.getByRole('button', { name: '登录' }).click();
  assert.equal(await chosen, 'login');

  const byKeyboard = show();
  // The key must not be pressed before the dialog is there, or it would go to the page.
  await dialog.waitFor();
  await page.keyboard.press('Enter');
  // Enter, pressed without moving the focus, has to choose the cancelling button.
  assert.equal(await byKeyboard, 'later');

  const dismissed = show();
  await dialog.waitFor();
  await page.keyboard.press('Escape');
  // Escape gives null, which tells a dismissed alert from a chosen `later`.
  assert.equal(await dismissed, null);
  assert.equal(await dialog.count(), 0);
});

void test('an address opens at the local service, in a page that cannot reach the app; a script does not', async (t) => {
  const service = await listen(0, async ({ host, path }) => ({ status: 200, body: `${host} ${path}` }));
  t.after(service.close);
  const page = await openDevicePage(browser, ['open-url'], { veltraneServiceOrigin: service.origin });
  // The wait for the popup starts before the call that opens it, or the event could be missed.
  const [opened] = await Promise.all([
    page.waitForEvent('popup'),
    page.evaluate(() => device['open-url'].openUrl('https://www.veltrane.test/contact')),
  ]);
  await opened.getByText('www.veltrane.test /contact').waitFor();
  // Without an opener, the opened page has no handle on the app's window.
  assert.equal(await opened.evaluate(() => window.opener), null);
  // Not awaited, so that `assert.rejects` receives the promise itself and can check its reason.
  const refused = page.evaluate(() => device['open-url'].openUrl('javascript:void(document.title = "taken")'));
  await assert.rejects(refused, /does not open/);
});

void test('the engine says that it is simulated, and its tunnel survives a reload', async () => {
  const page = await openDevicePage(browser, ['native-modules', 'network-state', 'files']);
  const said: string[] = [];
  // Attached after the first load and kept over the reload. The notice about untunnelled traffic
  // must come exactly once in that whole time.
  page.on('console', (message) => said.push(message.text()));
  await page.evaluate(async () => {
    // The optional calls would skip a missing module or method in silence. The check for
    // `connected` after the reload catches that.
    const box = device['native-modules'].boxModule();
    await box?.requireVpnPermissionWithOutcome?.();
    await box?.setProfile?.('{"outbounds":[{"type":"trojan","tag":"proxy"}]}', 'node');
    await box?.boxOpen?.();
  });
  await page.reload();
  const now = await page.evaluate(async () => {
    veltraneEngine.log(veltraneEngine.lines.denied(1));
    const types: string[] = [];
    // Listens before the network is changed, so that the first event recorded is the change to
    // `cellular`.
    device['network-state'].networkState.addEventListener(({ type }) => types.push(type));
    veltraneEngine.network({ type: 'cellular' });
    const status = await device['native-modules'].boxModule()?.getStatus?.();
    // Gives the log line time to reach the file before it is read.
    await new Promise((resolve) => setTimeout(resolve, 200));
    return { status, types, log: await device.files.files.readText('cache', 'stderr.log') };
  });
  assert.equal(now.status, 'connected');
  assert.equal(now.types[0], 'cellular');
  // Without the multiline flag, the pattern covers the whole file: one line, with its line break
  // at the end.
  assert.match(now.log, /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d ERROR\[\d{4}\] \[1 1ms\] .*entitlement denied\n$/);
  assert.equal(said.filter((text) => text.includes('no traffic is tunnelled')).length, 1);
});
