import { fireEvent, render, screen } from '@testing-library/react-native';
import { Text } from 'react-native';

import { Touchable } from './Touchable';

test('the second of two quick taps is not taken by what the first one has brought up in its place', () => {
  const taken: string[] = [];
  const draw = (name: string) => (
    <Touchable key={name} onPress={() => taken.push(name)}>
      <Text>{name}</Text>
    </Touchable>
  );
  render(<>{['retry', 'records'].map(draw)}</>);
  const tap = (name: string, timestamp: number, pageY: number) =>
    fireEvent.press(screen.getByText(name), { nativeEvent: { pageX: 100, pageY, timestamp } });

  tap('retry', 1_000, 400);
  tap('records', 1_200, 405);
  tap('records', 1_400, 405);
  expect(taken).toEqual(['retry']);
  tap('records', 1_800, 405);
  tap('records', 1_900, 405);
  tap('retry', 2_000, 500);
  expect(taken).toEqual(['retry', 'records', 'records', 'retry']);
});
