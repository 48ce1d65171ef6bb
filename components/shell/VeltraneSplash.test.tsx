/*
 * Pins both limits of the compact splash by faking the window size and reading the font size of
 * the name: heights up to 760 and widths below 360 are compact.
 */
import { render, screen } from '@testing-library/react-native';
import { Dimensions } from 'react-native';

import VeltraneSplash from './VeltraneSplash';

test.each([
  [400, 760, true],
  [400, 761, false],
  [359, 900, true],
  [360, 900, false],
])('a window of %i by %i: compact %s', (width, height, compact) => {
  jest.spyOn(Dimensions, 'get').mockReturnValue({ width, height, scale: 1, fontScale: 1 });
  render(<VeltraneSplash />);
  expect(screen.getByText('Veltrane')).toHaveStyle({ fontSize: compact ? 34 : 42 });
});
