import { useState } from 'react';
import { Modal, Pressable, ScrollView, StyleSheet, Text, View } from 'react-native';

import { BrandColors, radius, SharedStyles, space, type } from '@/components/theme';
import { useOpenDialog } from '@/hooks/useOpenDialog';

import { Icon, type IconName } from './Icon';
import { CheckboxRow, type CheckboxRowProps } from './CheckboxRow';
import { MainButton } from './MainButton';

export interface BrandedModalAction {
  key: string;
  label: string;
  /** "secondary" when absent. */
  variant?: 'primary' | 'secondary' | 'danger';
  disabled?: boolean;
  /** A spinner takes the label's place and presses are off. */
  loading?: boolean;
  testID?: string;
  onPress: () => void;
}

export type BrandedModalCheckbox = Omit<CheckboxRowProps, 'style'>;

interface BrandedConfirmModalProps {
  visible: boolean;
  title: string;
  message: string;
  /** Read out for the dialog; the title when absent. */
  accessibilityLabel?: string;
  iconName?: IconName;
  actions: readonly BrandedModalAction[];
  checkbox?: BrandedModalCheckbox;
  /** Several buttons stand in a column instead of side by side. */
  stackActions?: boolean;
  /** A tap beside the dialog counts as `onDismiss`. */
  dismissOnBackdrop?: boolean;
  /** Also called for the system's back request, which does nothing without it. */
  onDismiss?: () => void;
}

const TONES = { primary: 'action', secondary: 'plain', danger: 'danger' } as const;

/** A browser stacks dialogs in the order of their mounting; with this as its key, the one opened last lies on top. */
function useOpeningCount(visible: boolean): number {
  const [seen, setSeen] = useState({ visible, count: Number(visible) });
  if (seen.visible !== visible) setSeen({ visible, count: seen.count + Number(visible) });
  return seen.count;
}

/** The one look of every question, alert and confirmation. Its owner holds all that it shows. */
export function BrandedConfirmModal({
  visible,
  title,
  message,
  accessibilityLabel = title,
  iconName = 'help-outline',
  actions,
  checkbox,
  stackActions = false,
  dismissOnBackdrop = false,
  onDismiss,
}: BrandedConfirmModalProps) {
  const inRow = actions.length > 1 && !stackActions && !checkbox;
  const opening = useOpeningCount(visible);
  useOpenDialog(visible);
  // Several wait under every screen, and most never open.
  if (opening === 0) return null;
  return (
    <Modal
      key={opening}
      accessibilityLabel={accessibilityLabel}
      animationType="fade"
      navigationBarTranslucent
      onRequestClose={() => onDismiss?.()}
      statusBarTranslucent
      transparent
      visible={visible}
    >
      <View accessibilityViewIsModal style={styles.backdrop}>
        {/* In a browser the card takes the first focus, so that no button opens ringed and one key from being pressed. */}
        <View accessibilityLabel={accessibilityLabel} accessibilityRole="alert" style={styles.card} tabIndex={-1}>
          <ScrollView
            bounces={false}
            contentContainerStyle={styles.body}
            keyboardShouldPersistTaps="handled"
            showsVerticalScrollIndicator={false}
            style={styles.scroll}
            // Lets a keyboard scroll a long message.
            tabIndex={0}
          >
            <View style={styles.badge}>
              <Icon color={BrandColors.primary} name={iconName} size={30} />
            </View>
            <Text style={styles.title}>{title}</Text>
            <Text style={styles.message} textBreakStrategy="balanced">
              {message}
            </Text>
          </ScrollView>
          {(actions.length > 0 || checkbox) && (
            <View style={styles.footer}>
              {actions.length > 0 && (
                <View style={inRow ? styles.row : styles.column}>
                  {actions.map(({ key, variant = 'secondary', loading, ...action }) => (
                    <MainButton key={key} {...action} busy={loading} style={inRow && styles.inRow} tone={TONES[variant]} />
                  ))}
                </View>
              )}
              {checkbox && <CheckboxRow {...checkbox} />}
            </View>
          )}
        </View>
        {dismissOnBackdrop && onDismiss && (
          // After the card, so that a keyboard's focus comes to the buttons first.
          <Pressable accessible={false} onPress={onDismiss} style={styles.outside} testID="modal.backdrop" />
        )}
      </View>
    </Modal>
  );
}

const styles = StyleSheet.create({
  backdrop: { ...SharedStyles.dialogBackdrop, padding: space.lg },
  outside: StyleSheet.absoluteFill,
  card: { ...SharedStyles.dialogCard, zIndex: 1, maxHeight: '86%', borderWidth: 1, borderColor: BrandColors.cardBorder },
  scroll: { flexGrow: 0, flexShrink: 1 },
  body: { alignItems: 'center', gap: space.sm, padding: space.lg, paddingBottom: 20 },
  badge: {
    width: 60,
    height: 60,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radius.pill,
    backgroundColor: BrandColors.primaryLight,
  },
  title: { ...type.heading, fontSize: 19, lineHeight: 27, marginTop: space.sm, textAlign: 'center', color: BrandColors.textPrimary },
  message: { ...type.body, textAlign: 'center', color: BrandColors.textSecondary },
  footer: {
    gap: space.xs,
    padding: space.md,
    borderTopWidth: StyleSheet.hairlineWidth,
    borderTopColor: BrandColors.divider,
  },
  row: { flexDirection: 'row', gap: 12 },
  column: { gap: 10 },
  inRow: { flex: 1, paddingHorizontal: space.sm },
});
