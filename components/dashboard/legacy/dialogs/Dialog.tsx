/*
 * Provides the shell shared by the dialogs: a transparent modal, a dimmed backdrop, a centred card
 * and a footer for the buttons. The caller owns `visible`, and nothing here changes it; a back
 * request or a press outside is merely passed on to the caller's handler. `DialogHead` is a
 * separate piece that callers put among the children, so they choose whether it scrolls.
 */
import type { ReactNode } from 'react';
import { KeyboardAvoidingView, Modal, Pressable, StyleSheet, Text, View, type ViewProps } from 'react-native';

import { BrandColors, SharedStyles, space, type } from '@/components/theme';
import { IconTile, useInsets } from '@/components/ui';
import { useOpenDialog } from '@/hooks/useOpenDialog';

interface DialogProps extends Pick<ViewProps, 'accessibilityRole' | 'style' | 'children'> {
  visible: boolean;
  /**
   * Spoken name, set on both the modal and the card.
   */
  label: string;
  /** The buttons, which stay in sight while the rest scrolls. */
  footer: ReactNode;
  /** Lies over the card. */
  toast?: ReactNode;
  /** The system's back request; it does nothing without this. */
  onBack?: () => void;
  /**
   * Without this no pressable layer is mounted, and a tap beside the card does nothing.
   */
  onPressOutside?: () => void;
}

/** A card in the middle of the dimmed screen. */
export function Dialog(props: DialogProps) {
  const { visible, label, accessibilityRole, style, children, footer, toast, onBack, onPressOutside } = props;
  // The modal is drawn under the translucent system bars, so these insets become padding that
  // keeps the card clear of them.
  const { top, bottom } = useInsets();
  // Follows `visible` and not mounting, since a dialog can stay mounted while hidden.
  useOpenDialog(visible);
  return (
    <Modal
      accessibilityLabel={label}
      animationType="fade"
      navigationBarTranslucent
      onRequestClose={() => onBack?.()}
      statusBarTranslucent
      transparent
      visible={visible}
    >
      <View accessibilityViewIsModal style={[SharedStyles.dialogBackdrop, { paddingTop: top, paddingBottom: bottom }]}>
        <KeyboardAvoidingView behavior="padding" style={styles.fill}>
          <View style={styles.room}>
            <View accessibilityLabel={label} accessibilityRole={accessibilityRole} style={[styles.card, style]} tabIndex={-1}>
              {children}
              <View style={styles.footer}>{footer}</View>
            </View>
            {onPressOutside && (
              <Pressable accessible={false} onPress={onPressOutside} style={StyleSheet.absoluteFill} testID="modal.backdrop" />
            )}
          </View>
        </KeyboardAvoidingView>
        {toast}
      </View>
    </Modal>
  );
}

/**
 * The glyph is decoration: it is hidden from screen readers and ignores the font scale, so it
 * keeps fitting its 52-point tile. The title carries the header role instead.
 */
export function DialogHead({ glyph, title, line }: { glyph: string; title: string; line: string }) {
  return (
    <View style={styles.head}>
      <IconTile size={52}>
        <Text allowFontScaling={false} aria-hidden style={styles.glyph}>
          {glyph}
        </Text>
      </IconTile>
      <Text accessibilityRole="header" style={styles.title}>
        {title}
      </Text>
      <Text style={styles.line}>{line}</Text>
    </View>
  );
}

/**
 * The card's `zIndex` keeps it above the press-outside layer, which comes later in the tree and
 * would otherwise take its touches. Its `flexShrink` lets a tall card give way to the room left by
 * the keyboard, so that a scroll view inside it scrolls.
 */
const styles = StyleSheet.create({
  fill: { flex: 1, alignSelf: 'stretch' },
  room: { flex: 1, alignItems: 'center', justifyContent: 'center', padding: space.md },
  card: { ...SharedStyles.dialogCard, zIndex: 1, flexShrink: 1 },
  footer: {
    gap: space.xs,
    paddingHorizontal: space.md,
    paddingVertical: 12,
    borderTopWidth: 1,
    borderColor: BrandColors.divider,
  },
  head: { alignItems: 'center', gap: 2, paddingTop: 20, paddingHorizontal: space.md },
  glyph: { fontSize: 24, lineHeight: 32 },
  title: { ...type.heading, marginTop: space.sm, fontSize: 19, lineHeight: 27, color: BrandColors.textPrimary },
  line: { ...type.label, textAlign: 'center', color: BrandColors.textSecondary },
});
