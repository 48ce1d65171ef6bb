/*
 * Runs the version check against fake HTTP, storage, app state and native modules, with logger,
 * toast and URL opener mocked. start() loads the modules afresh and returns their public functions
 * together with the controls of the fakes. Answers are queued before the call that fetches them,
 * except where a test holds one back to let a newer check overtake it. The mocks at the top
 * outlive a start, so their calls are cleared separately.
 */
import type * as AppState from '@/tests/platform/app-state';
import type * as Http from '@/tests/platform/http';
import type * as KeyValue from '@/tests/platform/key-value';
import type * as NativeModules from '@/tests/platform/native-modules';
import type * as VersionCheck from '.';

/**
 * Jest lifts jest.mock to the top and lets a factory use outer variables only if their names begin
 * with "mock". The factories run when start() first requires the modules, by which time these
 * constants are set.
 */
const mockLog = jest.fn();
jest.mock('@/utils/logger', () => ({ logApp: mockLog }));
const mockToast = jest.fn();
jest.mock('@/utils/notices/toast', () => ({ showToast: mockToast }));
const mockOpenUrl = jest.fn();
jest.mock('@/platform/open-url', () => ({ openUrl: mockOpenUrl }));

/**
 * The id has the form that stickyId builds. It must match the running brand and version, or
 * parseSticky drops the record.
 */
const remembered = { id: 'veltrane@1.0.0', u: 'https://get.test/app', latestVersion: '2.0.0' };
const forced = { status: 'force_update', updateUrl: remembered.u, latestVersion: '2.0.0' };
const recommended = { status: 'recommend_update', latestVersion: '1.1.0' };
const supported = { status: 'ok' };

/** A fresh start of the app on a phone that has stored `sticky`. */
function start(sticky?: object) {
  // Gives the modules new state, so nothing but `sticky` carries over from an earlier start. The
  // fakes are required after it, because the code under test has to share these very instances.
  jest.resetModules();
  const { native } = jest.requireActual<typeof NativeModules>('@/tests/platform/native-modules');
  const { stored, failing, keyValue } = jest.requireActual<typeof KeyValue>('@/tests/platform/key-value');
  const { reply, setHttpFetch } = jest.requireActual<typeof Http>('@/tests/platform/http');
  const { changeAppState } = jest.requireActual<typeof AppState>('@/tests/platform/app-state');
  native.box = { rc: { u: 'https://api.test', r: { u: '/version' } } };
  if (sticky) stored.set('vercheck.sticky', JSON.stringify(sticky));
  const fetch = jest.fn();
  setHttpFetch(fetch);
  return {
    ...jest.requireActual<typeof VersionCheck>('.'),
    fetch,
    reply,
    changeAppState,
    failing,
    keyValue,
    // Each answer serves one fetch, in the order queued. A success needs code 0 and data; the
    // "code_0" case below has no data and counts as failed.
    answer: (data: object) => fetch.mockResolvedValueOnce(reply(200, { code: 0, msg: '', data })),
    answerRaw: (status: number, body: unknown) => fetch.mockResolvedValueOnce(reply(status, body)),
    // A removed record reads as null.
    sticky: () => JSON.parse(stored.get('vercheck.sticky') ?? 'null') as unknown,
  };
}

beforeEach(() => mockLog.mockClear());

it('asks for this platform, version and brand', async () => {
  const app = start();
  app.answer(supported);
  await app.checkVersion();
  expect(app.fetch.mock.calls[0][0]).toBe('https://api.test/version?platform=android&version=1.0.0&brand=veltrane');
});

// The reason names the HTTP status if that is the failure, otherwise the code in the body, or
// "none" where the body has no code.
it.each([
  ['http_503', 503, 'busy'],
  ['code_7', 200, { code: 7, data: {} }],
  ['code_0', 200, { code: 0 }],
  ['code_none', 200, {}],
])('lets the member on after a check that failed with %s', async (reason, status, body) => {
  const app = start();
  app.answerRaw(status, body);
  expect(await app.checkVersion()).toBe('ok');
  expect(mockLog).toHaveBeenCalledWith('warn', '[vercheck-fail]', { reason, trigger: 'call' });
});

describe('a forced update', () => {
  it('is remembered for a start at which the check fails', async () => {
    const first = start();
    first.answer(forced);
    await first.checkVersion();
    expect(first.sticky()).toEqual(remembered);

    // Only the stored record reaches the second start, so the forced update can come from nowhere
    // else.
    const second = start(first.sticky() as object);
    second.fetch.mockRejectedValue(new Error('offline'));
    expect(await second.checkVersion()).toBe('force_update');
    expect(second.getVersionSnapshot()).toMatchObject({ fromSticky: true, u: remembered.u, dismissed: false });
  });

  it.each([
    ['of another version', { ...remembered, id: 'veltrane@0.9.0' }],
    ['without an address', { ...remembered, u: '' }],
  ])('%s is not held against this one', async (_, sticky) => {
    const app = start(sticky);
    app.fetch.mockRejectedValue(new Error('offline'));
    expect(await app.checkVersion()).toBe('ok');
  });

  it('stays remembered when it comes without an address, and is forgotten once the version is fine', async () => {
    const app = start(remembered);
    // For this answer stickyAfterSuccess says "keep", so the record and its address survive. The
    // "ok" that follows yields null, which removes it.
    app.answer({ status: 'force_update' });
    await app.checkVersion();
    expect(app.sticky()).toEqual(remembered);
    app.answer(supported);
    await app.checkVersion();
    expect(app.sticky()).toBeNull();
  });
});

it('writes to the store once, and again only after a failure', async () => {
  const app = start(remembered);
  const remove = jest.spyOn(app.keyValue, 'remove');
  app.failing.add('remove');
  // The numbers are total calls of remove. The first one fails, so `written` stays undefined and
  // the second round tries again; that succeeds, and the third finds null already written.
  for (const calls of [1, 2, 2]) {
    app.answer(supported);
    await app.checkVersion();
    expect(remove).toHaveBeenCalledTimes(calls);
    app.failing.clear();
  }
  expect(app.sticky()).toBeNull();
});

it('is not polled while nobody uses the app', () => {
  const app = start();
  app.fetch.mockRejectedValue(new Error('offline'));
  // No foreground watch is set up, so the change of state fetches nothing by itself and the one
  // request comes from the poll while active.
  for (const state of ['background', 'active']) {
    app.changeAppState(state);
    app.pollVersion();
  }
  expect(app.fetch).toHaveBeenCalledTimes(1);
});

it('drops an answer that a newer one has overtaken', async () => {
  const app = start();
  // Keeps the resolver, so that the first request can be answered after the second check has
  // finished.
  let answerLate: (answer: unknown) => void = () => undefined;
  app.fetch.mockReturnValueOnce(new Promise((resolve) => (answerLate = resolve)));
  const early = app.checkVersion();
  app.answer(recommended);
  await app.checkVersion();
  answerLate(app.reply(200, { code: 0, msg: '', data: forced }));
  // The overtaken call reports the status now in force, not the one in its own late answer.
  expect(await early).toBe('recommend_update');
  expect(app.getVersionSnapshot().status).toBe('recommend_update');
});

it('does not fall back to a remembered update for a failure that a newer answer has overtaken', async () => {
  const app = start(remembered);
  let answerLate: (answer: unknown) => void = () => undefined;
  app.fetch.mockReturnValueOnce(new Promise((resolve) => (answerLate = resolve)));
  const early = app.checkVersion();
  // Version 3.0.0 tells this answer from the remembered 2.0.0: a wrong fallback would show in the
  // version, in fromSticky and in the lost postponement.
  app.answer({ ...forced, latestVersion: '3.0.0' });
  await app.checkVersion();
  app.dismissUpdate();
  answerLate(app.reply(503));
  await early;
  expect(app.getVersionSnapshot()).toMatchObject({ fromSticky: false, dismissed: true, latestVersion: '3.0.0' });
});

// The columns are the answer given twice, the trigger of the second check and whether the prompt
// is still postponed after it. Only a forced update met by a poll lifts the postponement.
it.each([
  ['a recommendation stays postponed', recommended, 'poll', true],
  ['a forced update comes back with the next poll', forced, 'poll', false],
  ['a forced update does not come back with the check before a connect', forced, 'call', true],
] as const)('%s', async (_, data, trigger, dismissed) => {
  const app = start();
  app.answer(data);
  await app.checkVersion();
  app.dismissUpdate();
  app.answer(data);
  await app.checkVersion(trigger);
  expect(app.getVersionSnapshot().dismissed).toBe(dismissed);
});

it('rechecks on return to the app, at most once a minute', () => {
  const now = jest.spyOn(Date, 'now');
  const app = start();
  app.fetch.mockRejectedValue(new Error('offline'));
  app.watchForegroundForVersion();
  app.watchForegroundForVersion();
  // Each row gives the state, the milliseconds since the first return and the total of requests so
  // far. At 59,999 the minute is not over, at 60,000 it is. The failed checks use up their minute
  // too.
  for (const [state, at, calls] of [['background', 0, 0], ['active', 0, 1], ['active', 59_999, 1], ['active', 60_000, 2]] as const) {
    // The clock is set before the state changes, since the recheck is timed at that event.
    now.mockReturnValue(1_700_000_000_000 + at);
    app.changeAppState(state);
    expect(app.fetch).toHaveBeenCalledTimes(calls);
  }
  now.mockRestore();
});

it.each([
  ['opens the download page', forced, true, []],
  ['says that no address is known', { status: 'force_update' }, true, ['暂时没有下载地址，请稍后再试']],
  ['says that nothing on the phone opens the address', forced, false, ['无法打开下载页面，请稍后再试']],
])('a tap on the update %s', async (_, data, opens, toasts) => {
  mockToast.mockClear();
  // Without an address the opener is not reached, so `opens` matters only in the other two rows.
  mockOpenUrl.mockImplementation(() => (opens ? Promise.resolve() : Promise.reject(new Error('no browser'))));
  const app = start();
  app.answer(data);
  await app.checkVersion();
  await app.openUpdate();
  expect(mockToast.mock.calls.map(([message]) => message as string)).toEqual(toasts);
});

it('brings a postponed prompt back when the backend refuses the version', async () => {
  const app = start();
  app.answer(recommended);
  await app.checkVersion();
  app.dismissUpdate();
  await app.promptUpdateForTooOld('connect');
  expect(app.getVersionSnapshot().dismissed).toBe(false);
  // The update was already known, so the prompt returns without a second request.
  expect(app.fetch).toHaveBeenCalledTimes(1);

  // This start knows of no update yet, so the refusal itself has to trigger a check, and its
  // answer decides what is shown.
  const unaware = start();
  unaware.answer(forced);
  await unaware.promptUpdateForTooOld('switch');
  expect(mockLog).toHaveBeenLastCalledWith('info', '[VPN665] too_old_prompt_result', {
    trigger: 'switch',
    result: 'force_update',
    shown: true,
  });
});
