/*
 * Checks that the boundary logs a render error, offers another try, and resets itself when its
 * `resetKeys` change. `Page` throws for as long as `broken` is set, so each test decides when
 * drawing can succeed.
 */
import { fireEvent, render, screen } from '@testing-library/react-native';
import { Text } from 'react-native';

import { logApp } from '@/utils/logger';

import KeloScreenBoundary from './KeloScreenBoundary';

jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

const log = jest.mocked(logApp);
/**
 * Read only while `Page` renders: changing it shows nothing until the boundary draws its children
 * again.
 */
let broken: boolean;

function Page() {
  if (broken) throw new RangeError('no such node');
  return <Text>page</Text>;
}

beforeEach(() => {
  broken = true;
  // The first test counts log calls, so earlier ones must not add up.
  log.mockClear();
  // React reports every caught render error there, too.
  jest.spyOn(console, 'error').mockImplementation(() => undefined);
});

afterEach(() => jest.restoreAllMocks());

test('a page that fails to draw is logged and can be tried again', () => {
  render(
    <KeloScreenBoundary label="store">
      <Page />
    </KeloScreenBoundary>,
  );
  expect(log).toHaveBeenCalledWith('error', 'veltrane screen render crash', {
    screen: 'store',
    error: 'no such node',
    errorName: 'RangeError',
    componentStack: expect.stringContaining('Page'),
  });

  // Still broken, so the retry throws again: a second log entry, and the button is back for the
  // next press.
  fireEvent.press(screen.getByRole('button', { name: '重试' }));
  expect(log).toHaveBeenCalledTimes(2);
  expect(screen.queryByText('page')).toBeNull();

  broken = false;
  fireEvent.press(screen.getByRole('button', { name: '重试' }));
  expect(screen.getByText('page')).toBeVisible();
});

// Keys are compared one by one as `Object.is` does: NaN equals itself, while 0 and -0 differ. A
// new list with equal elements resets nothing.
test.each([
  ['the same elements in a new list', ['home', NaN], ['home', NaN], false],
  ['another element', ['home'], ['servers'], true],
  ['a list that appears, though empty', undefined, [], true],
  ['zero turned negative', [0], [-0], true],
])('%s', (_, before, after, resets) => {
  const view = (resetKeys: unknown[] | undefined) => (
    <KeloScreenBoundary resetKeys={resetKeys}>
      <Page />
    </KeloScreenBoundary>
  );
  render(view(before));
  // The page could draw from here on, so whether it appears depends only on the boundary having
  // reset.
  broken = false;
  screen.rerender(view(after));
  expect(screen.queryByText('page') !== null).toBe(resets);
});
