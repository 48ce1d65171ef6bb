import { render, screen } from '@testing-library/react-native';
import { Animated } from 'react-native';

import { createDashboard, dashboardView } from '@/utils/dashboard';

import { BrandedDashboard } from './BrandedDashboard';

// It needs a router to tell when its screen is in front.
jest.mock('@/components/branded/announcement/AnnouncementEntry', () => () => null);

test('a page that is covered is not read out', () => {
  const { store, inputs, actions } = createDashboard();
  const draw = () => (
    <BrandedDashboard
      toast={{ message: null, opacity: new Animated.Value(0) }}
      view={dashboardView({ state: store.get(), inputs: inputs.get(), actions })}
    />
  );
  render(draw());
  expect(screen.getByLabelText('快速连线')).toBeOnTheScreen();
  store.set({ overlay: 'connError' });
  screen.rerender(draw());
  expect(screen.queryByLabelText('快速连线')).toBeNull();
  expect(screen.getByText('重新连接')).toBeOnTheScreen();
});
