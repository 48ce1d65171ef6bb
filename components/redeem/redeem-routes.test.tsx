/*
 * Checks that both redeem pages send the user to the dashboard when the brand has no promo codes.
 * Redirect is replaced by a mock that draws nothing, and its last props show where it would have
 * led.
 */
import { render } from '@testing-library/react-native';
import { Redirect } from 'expo-router';

import { BRAND_FEATURES } from '@/utils/brand';

import { RedeemInputScreen } from './RedeemInputScreen';
import { RedeemRecordsScreen } from './RedeemRecordsScreen';

jest.mock('expo-router', () => ({ Redirect: jest.fn(() => null) }));

test.each([RedeemInputScreen, RedeemRecordsScreen])('a brand with a store but no codes leads %p home', async (Screen) => {
  // The mock is shared by both rows of the table; without the clearing, the second could pass on
  // the call of the first.
  jest.mocked(Redirect).mockClear();
  // With the store switched on, only the missing promoCode can cause the redirect.
  jest.spyOn(BRAND_FEATURES, 'reservation', 'get').mockReturnValue(true);
  jest.spyOn(BRAND_FEATURES, 'promoCode', 'get').mockReturnValue(false);
  await render(<Screen />);
  expect(jest.mocked(Redirect).mock.lastCall?.[0]).toEqual({ href: '/(app)/dashboard' });
});
