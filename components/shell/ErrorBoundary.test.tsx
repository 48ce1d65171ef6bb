/*
 * Breaks a child on purpose and follows the boundary from the recorded crash to a retry that fails
 * and one that succeeds.
 */
import { fireEvent, render, screen } from '@testing-library/react-native';
import { Text } from 'react-native';

import { recordComponentCrash } from '@/utils/crash';

import { ErrorBoundary } from './ErrorBoundary';

jest.mock('@/utils/crash', () => ({ recordComponentCrash: jest.fn() }));

it('records a broken screen and draws it again on demand', () => {
  // React reports a caught render error on the console, which would clutter the test output.
  jest.spyOn(console, 'error').mockImplementation(() => undefined);
  const error = new Error('no list');
  let broken = true;
  const Page = () => {
    if (broken) throw error;
    return <Text>the page</Text>;
  };
  render(
    <ErrorBoundary disableRemoteErrorReporting={false}>
      <Page />
    </ErrorBoundary>,
  );
  expect(recordComponentCrash).toHaveBeenCalledWith(error, expect.any(String), true);

  fireEvent.press(screen.getByText('重試'));
  // The child still throws at this point, so the retry has to end on the error page again.
  expect(screen.getByText('應用發生錯誤')).toBeVisible();
  broken = false;
  fireEvent.press(screen.getByText('重試'));
  expect(screen.getByText('the page')).toBeVisible();
});
