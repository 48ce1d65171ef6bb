/*
 * Covers the helpers behind the legacy dashboard: grouping, logo taps, device ages, the upgrade
 * form's checks and the quick sign-in switch. Most are pure functions run from tables of cases,
 * with the time passed in. The switch tests replace the prompt and the failure reader by mocks and
 * script the outcome of each attempt.
 */
import { consumeLastQuickLoginEnableFailure } from '@/utils/account/quick-login';
import { showAppPrompt } from '@/utils/notices/prompt';
import { classifyNodeGroup, countLogoTaps, formatRelativeTime, groupAndSortNodesWithFlat } from '.';
import { handleQuickLoginToggle } from './quick-login-switch';
import { trimUpgradeEntry, upgradeEntryError } from './upgrade-entry';

jest.mock('@/utils/notices/prompt');
// The factory supplies only this function, so the retry actions handed to the prompt are undefined
// in these tests.
jest.mock('@/utils/account/quick-login', () => ({ consumeLastQuickLoginEnableFailure: jest.fn() }));

test.each([
  [null, 'overseas-not-cn'],
  [{ nodeType: 'vless', region: 'shanghai' }, 'accel'],
  [{ name: ' 海外加速 ', region: 'cn' }, 'accel'],
  [{ name: '广州 3', region: 'us' }, 'cn'],
  [{ public_name: '中國電信' }, 'cn'],
  [{ region: 'HK-cn' }, 'cn'],
  [{ region: 'China Telecom' }, 'cn'],
  [{ region: 'cnhk', name: 'sh' }, 'overseas-not-cn'],
])('%j belongs to the group %s', (row, group) => expect(classifyNodeGroup(row)).toBe(group));

test('groups keep their order, and rows are sorted as people count', () => {
  // Row 3 sorts by its display name and ties with row 4, so the two keep their input order. Row 5
  // has a blank label and comes first.
  const rows = [
    { id: 1, nodeType: 'vless' },
    { id: 2, name: '節點10' },
    { id: 3, name: '節點99', displayName: '節點2' },
    { id: 4, name: '節點2' },
    { id: 5, name: ' ' },
  ];
  const { sections, flat } = groupAndSortNodesWithFlat(rows);
  // No row belongs to the 'cn' group, so its section is missing.
  expect(sections.map(({ label }) => label)).toEqual(['非中國節點', '海外加速']);
  expect(flat.map(({ id }) => id)).toEqual([5, 3, 4, 2, 1]);
});

// The numbers are the pauses before each tap. In the second case 1501 restarts the count at 1, and
// the three taps after it reach only 4. Nine quick taps fire once and leave 4 counted; the tenth
// fires again.
test.each([
  ['pauses of exactly 1500 ms', [0, 1500, 1500, 1500, 1500], 1],
  ['a longer pause before the fifth', [0, 1, 1, 1, 1501, 1, 1, 1], 0],
  ['nine quick taps', Array<number>(9).fill(1), 1],
  ['ten quick taps', Array<number>(10).fill(1), 2],
])('taps on the logo: %s', (_, pauses, openings) => {
  let now = 1e12;
  const open = jest.fn();
  const tap = countLogoTaps({ now: () => now }, open);
  for (const pause of pauses) {
    now += pause;
    tap();
  }
  expect(open).toHaveBeenCalledTimes(openings);
});

test("a device's age is told in its largest whole unit, and is never negative", () => {
  // The first device connected 5 seconds after `now`, which is clamped to 0. 90 seconds round down
  // to one minute, and 25 hours to one day.
  const ages = [-5, 59, 90, 3600, 25 * 3600].map((seconds) => formatRelativeTime(0, seconds * 1000));
  expect(ages).toEqual(['0秒前', '59秒前', '1分鐘前', '1小時前', '1天前']);
});

// The cases follow the order of the checks: 'a-' is both too short and wrongly spelled, and the
// length is reported. Six spaces count as an empty password because trimming comes first.
test.each([
  [' ', '', '', '請輸入帳號'],
  ['a-', '', '', '帳號至少 3 個字元'],
  ['a'.repeat(33), '', '', '帳號最多 32 個字元'],
  ['a-b', '', '', '帳號只能包含英文字母、數字及底線'],
  ['a_1', '      ', '', '請輸入密碼'],
  ['a_1', '12345', '', '密碼至少 6 個字元'],
  ['a_1', '123456', '', '請確認密碼'],
  ['a_1', '123456', '123457', '兩次密碼不一致'],
  [` ${'a'.repeat(32)} `, ' 123456', '123456 ', null],
])('a new account %j, %j, %j: %s', (username, password, confirmation, error) => {
  expect(upgradeEntryError(trimUpgradeEntry({ username, password, confirmation }))).toBe(error);
});

describe('the quick sign-in switch', () => {
  const NOT_ENABLED = '生物识别验证未通过，快速登录未启用';
  // The scripted result of one attempt: true succeeds, an Error rejects, and anything else is the
  // failure reason behind a false.
  type Outcome = true | Error | ReturnType<typeof consumeLastQuickLoginEnableFailure>;

  test.each<[string, boolean, Outcome[], string, RegExp[], string[]]>([
    ['a cancelled lock is not asked again', true, ['cancelled'], 'retry', [], [NOT_ENABLED]],
    ['a retry can succeed', true, ['storage_failed', true], 'retry', [/^儲存/], []],
    ['a declined retry ends it', true, ['auth_failed'], 'dismiss', [/^生物/], [NOT_ENABLED]],
    ['two retries are all', true, ['auth_failed', 'storage_failed', 'auth_failed'], 'retry', [/^生物/, /^儲存/], [NOT_ENABLED]],
    ['switching off is never retried', false, ['auth_failed'], 'retry', [], []],
    ['a rejection is told', false, [new Error('revoke failed')], 'retry', [], ['revoke failed']],
    ['also one without words', true, [new Error('')], 'retry', [], ['操作失敗']],
  ])('%s', async (_, enabled, outcomes, actionKey, questions, expectedToasts) => {
    // The mock is shared by all cases, so the calls of the previous one must be cleared.
    const prompt = jest.mocked(showAppPrompt).mockReset().mockResolvedValue({ actionKey, checkboxChecked: false });
    const left = [...outcomes];
    const toggleBiometric = jest.fn(async () => {
      // A surplus attempt gets null, which is not retried, so the loop ends and the call count
      // below fails.
      const outcome = left.shift() ?? null;
      if (outcome instanceof Error) throw outcome;
      if (outcome !== true) jest.mocked(consumeLastQuickLoginEnableFailure).mockReturnValue(outcome);
      return outcome === true;
    });
    const toasts: string[] = [];
    await handleQuickLoginToggle(enabled, { toggleBiometric, showToast: (text) => void toasts.push(text) });
    // There must be exactly one attempt per scripted outcome. With three failures only two
    // questions follow, since the last one ends the loop.
    expect(toggleBiometric.mock.calls).toEqual(outcomes.map(() => [enabled]));
    const asked = prompt.mock.calls.map(([{ message }]) => message);
    expect(asked).toEqual(questions.map((words) => expect.stringMatching(words)));
    expect(toasts).toEqual(expectedToasts);
  });
});
