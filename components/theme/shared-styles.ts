import { StyleSheet } from 'react-native';

import { BrandColors } from './palette';
import { minTouch, radius, shadows, space, type } from './scale';

export const SharedStyles = StyleSheet.create({
  card: {
    backgroundColor: BrandColors.card,
    borderRadius: radius.lg,
    padding: space.md,
    ...shadows.card,
  },
  actionButton: {
    minHeight: minTouch + 6,
    borderRadius: radius.lg,
    paddingHorizontal: space.lg,
    alignItems: 'center',
    justifyContent: 'center',
    ...shadows.raised,
  },
  label: { ...type.caption, color: BrandColors.textMuted },
  value: { ...type.strong, color: BrandColors.textPrimary },
});
