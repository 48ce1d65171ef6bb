/*
 * Holds the card, button, dialog and text styles that components spread into their own or use
 * directly.
 */
import { StyleSheet } from 'react-native';

import { BrandColors } from './palette';
import { minTouch, radius, shadows, space, type } from './scale';

/**
 * Built once on loading from the fixed `BrandColors`, so these do not follow `theme()`. The
 * button's least height is 48 + 6 = 54, and a dialog card fills its parent up to 360.
 */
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
  dialogBackdrop: { flex: 1, alignItems: 'center', justifyContent: 'center', backgroundColor: BrandColors.modalOverlay },
  dialogCard: {
    width: '100%',
    maxWidth: 360,
    overflow: 'hidden',
    borderRadius: radius.xl,
    backgroundColor: BrandColors.card,
    // It takes a browser's first focus, and must not be ringed for that.
    outlineStyle: 'solid',
    outlineWidth: 0,
    ...shadows.dialog,
  },
  label: { ...type.caption, color: BrandColors.textMuted },
  value: { ...type.strong, color: BrandColors.textPrimary },
});
