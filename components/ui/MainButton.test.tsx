import { act, fireEvent, render, screen } from '@testing-library/react-native';

import { MainButton } from './MainButton';

const button = () => screen.getByRole('button', { name: '登录' });

test('drops further taps until the promise of the first one settles', async () => {
  let finish = () => {};
  const submit = jest.fn(() => new Promise<void>((resolve) => (finish = resolve)));
  render(<MainButton label="登录" onPress={submit} />);
  fireEvent.press(button());
  fireEvent.press(button());
  expect(submit).toHaveBeenCalledTimes(1);

  await act(async () => finish());
  fireEvent.press(button());
  expect(submit).toHaveBeenCalledTimes(2);
});

test('while busy it says so, shows a spinner for its label and takes no taps', () => {
  const submit = jest.fn();
  render(<MainButton busy label="登录" onPress={submit} />);
  fireEvent.press(button());
  expect(submit).not.toHaveBeenCalled();
  expect(button()).toBeBusy();
  expect(button()).toBeDisabled();
  expect(screen.queryByText('登录')).toBeNull();
});
