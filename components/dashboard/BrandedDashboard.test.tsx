/*
 * Runs the dashboard on its real store and view, with the tab bar mocked as a counter of page
 * renders. The tests check that a covered page is hidden from screen readers, that pages redraw
 * just when something they show has changed, and that the phone's back button leads the right way
 * out. Each starts from show(), which renders once and returns handles to change state or press
 * back.
 */
import { fireEvent, render, screen } from '@testing-library/react-native';
import { NavigationContext } from 'expo-router/react-navigation';
import type { ContextType } from 'react';
import { Animated } from 'react-native';

import VeltraneTabBar from '@/components/branded/VeltraneTabBar';
import { createDashboard, type DashboardInputs, dashboardView } from '@/utils/dashboard';
import type { DashboardState } from '@/utils/dashboard/state';
import type { MemberNode } from '@/utils/member-connection/connect';

import { BrandedDashboard } from './BrandedDashboard';

// It needs a router to tell when its screen is in front.
jest.mock('@/components/branded/announcement/AnnouncementEntry', () => () => null);
// Every page draws it once, so it counts their renders.
jest.mock('@/components/branded/VeltraneTabBar', () => jest.fn(() => null));

// With the web variant in place, a test presses back by calling veltraneBack; false means that
// nobody took the press.
jest.mock('@/platform/hardware-back', () => jest.requireActual('@/platform/hardware-back.web'));
declare const veltraneBack: () => boolean;

const NODE = { nodeId: 1, displayName: '东京 01', probeAddress: '192.0.2.1', probePort: 443 } as MemberNode;

/**
 * Does by hand what a live screen does: after each change the view is built anew from store and
 * inputs and rendered again. The isFocused function is asked afresh each time, so a test can put
 * another route in front midway.
 */
function show(first: Partial<DashboardState> = {}, isFocused = () => true) {
  const { store, inputs, actions } = createDashboard();
  store.set(first);
  const route = { isFocused } as ContextType<typeof NavigationContext>;
  const draw = () => (
    <NavigationContext value={route}>
      <BrandedDashboard
        toast={{ message: null, opacity: new Animated.Value(0) }}
        view={dashboardView({ state: store.get(), inputs: inputs.get(), actions })}
      />
    </NavigationContext>
  );
  render(draw());
  return {
    latencies: inputs.get().latencies,
    /** Where the member is after a press of the phone's back button; null once he has left the app. */
    back() {
      // On a handled press the overlay is reported before the page, since it is what the member
      // sees.
      if (!veltraneBack()) return null;
      screen.rerender(draw());
      return store.get().overlay ?? store.get().page;
    },
    // State and inputs are both set before the single rerender, so one call can cause at most one
    // counted redraw.
    change(state: Partial<DashboardState>, heard: Partial<DashboardInputs> = {}) {
      store.set(state);
      inputs.set(heard);
      screen.rerender(draw());
    },
  };
}

test('a page that is covered is not read out', () => {
  const { change } = show();
  expect(screen.getByLabelText('快速连线')).toBeOnTheScreen();
  // The page stays mounted; the label is gone from the query because hidden elements are left out.
  change({ overlay: 'connError' });
  expect(screen.queryByLabelText('快速连线')).toBeNull();
  expect(screen.getByText('重新连接')).toBeOnTheScreen();
});

test.each([
  ['servers', /85/],
  ['settings', /黄金会员/],
] as const)('the page "%s" stands still while the clock ticks, and follows what it shows', (page, news) => {
  const { change, latencies } = show({ page, isVpnConnected: true, memberNodes: [NODE], memberConnectedNodeId: 1 });
  // Clears the first render from the count, so what follows counts redraws alone.
  const renders = jest.mocked(VeltraneTabBar).mockClear();
  change({ connectedSeconds: 1 });
  change({ trafficTotals: { downlinkTotal: 5, uplinkTotal: 5 } });
  expect(renders).not.toHaveBeenCalled();
  expect(screen.queryByText(news)).toBeNull();

  // One change carries news for both cases: the latency shows on the server page, the tier in the
  // settings. Each page must redraw once.
  const latencyMap = { 1: { latency: 85, measuring: false } };
  change({ accountProfile: { tierName: '黄金会员', downloadLimitMbps: 0 } }, { latencies: { ...latencies, latencyMap } });
  expect(renders).toHaveBeenCalledTimes(1);
  expect(screen.getByText(news)).toBeOnTheScreen();
});

test('the home page redraws for what it shows, and not while an overlay covers it', () => {
  const { change } = show({ isVpnConnected: true, memberNodes: [NODE], memberConnectedNodeId: 1 });
  const renders = jest.mocked(VeltraneTabBar).mockClear();
  // The same facts once more, as the service and the engine tell them.
  change({ memberNodes: [{ ...NODE }], trafficTotals: { downlinkTotal: 0, uplinkTotal: 0 } });
  // The overlay covers the page from here on, so neither the typed text nor the clock may redraw
  // it.
  change({ overlay: 'feedback' });
  change({ feedbackText: '慢' });
  change({ connectedSeconds: 61 });
  expect(renders).not.toHaveBeenCalled();
  // Uncovering brings one redraw with the latest state: the 61 seconds set in the meantime read
  // 00:01:01.
  change({ overlay: null });
  expect(renders).toHaveBeenCalledTimes(1);
  expect(screen.getByText('00:01:01')).toBeOnTheScreen();
});

test.each([
  [{ page: 'servers' }, ['home', null]],
  [{ page: 'settings', overlay: 'connectionMode' }, ['settings', 'home', null]],
  [{ overlay: 'networktest' }, ['home', null]],
  [{ overlay: 'feedback' }, ['home', null]],
  [{ page: 'servers', overlay: 'connError' }, ['servers', 'home', null]],
] as const)("the phone's back button leads from %j by way of %j", (place, way) => {
  const { back } = show(place);
  // Each entry stands for one press, and the result is where it led. Settings under connectionMode
  // gives settings, home, then null as the app is left.
  expect(way.map(back)).toEqual(way);
});

test("the phone's back button closes an open search first, and is left to a route that lies over the dashboard", () => {
  let isInFront = true;
  const { back } = show({ page: 'servers', memberNodes: [NODE] }, () => isInFront);
  fireEvent.press(screen.getByRole('button', { name: '搜索' }));
  fireEvent.changeText(screen.getByPlaceholderText('搜索节点名称 / 地区'), '大阪');
  // Another route is now in front, so the press must go unhandled and leave the search open.
  isInFront = false;
  expect(back()).toBeNull();
  isInFront = true;
  // The first press closes the search and stays on the page; the next one goes home.
  expect(back()).toBe('servers');
  expect(screen.queryByPlaceholderText('搜索节点名称 / 地区')).toBeNull();
  expect(back()).toBe('home');
});
