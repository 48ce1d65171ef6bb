/*
 * Renders the index route and the app layout in a small in-memory router and checks where each
 * sign-in state leads. The tests share one session object that stands in for the result of
 * useAuth: they change it, then call drawAgain so that the components read it anew.
 */
import { act, renderRouter, screen } from 'expo-router/testing-library';
import { useReducer } from 'react';
import { Text } from 'react-native';

import { useAuth } from '@/hooks/useAuth';
import { native } from '@/tests/platform/native-modules';

import { AppLayout } from './AppLayout';
import { IndexRoute } from './IndexRoute';

jest.mock('@/hooks/useAuth', () => ({ useAuth: jest.fn() }));

/**
 * Changed in place and carried over from test to test, so a test has to set the fields it relies
 * on before it renders.
 */
const session = { isAuthenticated: false, isLoading: false };
let drawAgain: () => void;
// Changing a plain object redraws nothing. The reducer gives the calling component a way to be
// redrawn, and drawAgain holds the one from the latest call.
jest.mocked(useAuth).mockImplementation(() => {
  drawAgain = useReducer((count: number) => count + 1, 0)[1];
  return session as ReturnType<typeof useAuth>;
});

const routes = {
  index: IndexRoute,
  '(auth)/login': () => <Text>sign in</Text>,
  '(app)/_layout': AppLayout,
  '(app)/dashboard': () => <Text>the dashboard</Text>,
};

it.each([
  ['veltrane', 1, 0],
  ['other', 0, 1],
])('shows the start screen of the brand "%s" until the session is restored', (brand, splashes, spinners) => {
  native.box = { rc: { b: brand } };
  session.isLoading = true;
  renderRouter(routes);
  expect(screen.queryAllByText('Veltrane')).toHaveLength(splashes);
  expect(screen.queryAllByTestId('app.loading.indicator')).toHaveLength(spinners);
});

it('keeps the start screen until the next one is drawn', () => {
  native.box = { rc: { b: 'veltrane' } };
  session.isLoading = true;
  // While SignIn renders, the screen still holds the tree drawn before it. The first entry
  // therefore shows what the member saw until that moment, and a blank frame in between would fail
  // the test.
  const below: string[] = [];
  const SignIn = () => {
    below.push(JSON.stringify(screen.toJSON()));
    return <Text>sign in</Text>;
  };
  renderRouter({ ...routes, '(auth)/login': SignIn });
  session.isLoading = false;
  act(() => drawAgain());
  expect(screen.getByText('sign in')).toBeVisible();
  expect(below[0]).toContain('Veltrane');
});

it('lets only members past the sign-in screen, and leads back to it after a sign-out', () => {
  Object.assign(session, { isLoading: false, isAuthenticated: true });
  renderRouter(routes);
  expect(screen.getByText('the dashboard')).toBeVisible();
  session.isAuthenticated = false;
  act(() => drawAgain());
  expect(screen.getByText('sign in')).toBeVisible();
});
