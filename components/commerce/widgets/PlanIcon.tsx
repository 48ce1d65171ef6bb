/*
 * Picks the picture for a product by its id and draws it in a square of 48, so that cards line up
 * whichever product they show.
 */
import { StyleSheet, View } from 'react-native';

import { keloAssets, keloIcons } from '@/components/branded/assets';
import { theme } from '@/components/theme';
import { IconImage } from '@/components/ui';

const SIZE = 48;

/**
 * Any id other than the two named here gets the month's picture, so a new plan needs its own case
 * to look different.
 */
function planIcon(productId: string) {
  if (productId === 'YEARLY') return keloAssets.storePlanYear;
  return productId === 'TWO_YEAR' ? keloAssets.storePlanTwoYear : keloAssets.storePlanMonth;
}

export function PlanIcon({ productId }: { productId: string }) {
  if (productId !== 'TRAFFIC_RESET') return <IconImage size={SIZE} source={planIcon(productId)} />;
  // The plans' pictures bring their tile along; this icon needs one.
  return (
    <View style={[styles.tile, { backgroundColor: theme().primaryLight }]}>
      <IconImage size={26} source={keloIcons['ui008-regenerate']} />
    </View>
  );
}

const styles = StyleSheet.create({
  tile: { width: SIZE, height: SIZE, borderRadius: 14, alignItems: 'center', justifyContent: 'center' },
});
