/*
 * Asks the buyer to agree to the final terms before paying, in a modal that is open exactly while
 * confirm is not null. The dialog never closes itself: the cross, the back request and the pay
 * button call the owner, and the dialog follows the next confirm value. It keeps a copy of the
 * last terms, which is its only state.
 */
import { useState } from 'react';
import { Modal, ScrollView, StyleSheet, Text, View } from 'react-native';

import { Price } from '@/components/commerce/widgets';
import { minTouch, radius, SharedStyles, space, steadyDigits, theme, type } from '@/components/theme';
import { IconButton, MainButton } from '@/components/ui';
import type { CheckoutView, ConfirmView } from '@/utils/commerce/checkout';

const TITLE = '再次确认购买';

export interface ConfirmActions {
  onConfirmPay: () => void;
  /**
   * The trigger tells the owner which way was used: 'x' for the cross, 'back' for the close
   * request of the platform.
   */
  onConfirmClose: (trigger: 'x' | 'back') => void;
}

/**
 * While submitting is true both ways out are shut: the cross is disabled, and the close request
 * stops at the || before it reaches the callback. Drop either and the dialog could vanish while
 * the order is being sent.
 */
export function ConfirmDialog({ confirm, submitting, onConfirmPay, onConfirmClose }: CheckoutView & ConfirmActions) {
  const palette = theme();
  // The last terms stay drawn while the dialog fades out.
  const [terms, setTerms] = useState(confirm);
  // Setting state during render makes React run this component again before it draws, so new terms
  // never appear one frame late. The comparison ends that after one extra pass. A null confirm is
  // skipped, which leaves the old terms in place.
  if (confirm && confirm !== terms) setTerms(confirm);
  return (
    <Modal
      accessibilityLabel={TITLE}
      animationType="fade"
      navigationBarTranslucent
      onRequestClose={() => submitting || onConfirmClose('back')}
      statusBarTranslucent
      transparent
      visible={confirm !== null}
    >
      <View accessibilityViewIsModal style={styles.backdrop}>
        {/* In a browser the card takes the first focus, so that no button opens one key from being pressed. */}
        <View style={styles.card} tabIndex={-1}>
          <View style={styles.head}>
            <Text accessibilityRole="header" style={[styles.title, { color: palette.textPrimary }]}>
              {TITLE}
            </Text>
            <IconButton accessibilityLabel="关闭" disabled={submitting} onPress={() => onConfirmClose('x')}>
              <Text style={[styles.cross, { color: submitting ? palette.iconDisabled : palette.textMuted }]}>✕</Text>
            </IconButton>
          </View>
          {terms && <Terms {...terms} />}
          <MainButton busy={submitting} label="确认并付款" onPress={onConfirmPay} style={styles.pay} />
        </View>
      </View>
    </Modal>
  );
}

/**
 * Draws the terms from ready-made texts. The lines are keyed by their own text, so they must
 * differ from one another; an empty list leaves out the tinted box as well.
 */
function Terms({ amount, name, lines, note }: ConfirmView) {
  const palette = theme();
  return (
    <ScrollView bounces={false} contentContainerStyle={styles.terms} style={styles.scroll} tabIndex={0}>
      <View style={styles.deal}>
        <Price amount={amount} size={40} />
        <Text numberOfLines={1} style={[type.strong, styles.name, { color: palette.textPrimary }]}>
          {name}
        </Text>
      </View>
      {lines.length > 0 && (
        <View style={[styles.lines, { backgroundColor: palette.primaryLightBg }]}>
          {lines.map((line) => (
            <Text key={line} style={[styles.line, { color: palette.textSecondary }]}>
              {line}
            </Text>
          ))}
        </View>
      )}
      <Text style={[styles.line, { color: palette.warning }]}>{note}</Text>
    </ScrollView>
  );
}

/**
 * The card may take 86% of the height, and the scroll area is the part that shrinks, so long terms
 * scroll while the title and the pay button stay in view.
 */
const styles = StyleSheet.create({
  backdrop: { ...SharedStyles.dialogBackdrop, padding: space.lg },
  card: { ...SharedStyles.dialogCard, maxHeight: '86%' },
  head: { flexDirection: 'row', alignItems: 'center', padding: space.xs, paddingLeft: minTouch + space.xs },
  title: { ...type.heading, flex: 1, textAlign: 'center' },
  cross: { fontSize: 18, lineHeight: 24 },
  scroll: { flexGrow: 0, flexShrink: 1 },
  terms: { gap: 12, paddingHorizontal: 20 },
  deal: { alignItems: 'center' },
  name: { maxWidth: '100%' },
  lines: { gap: space.xs, padding: 12, borderRadius: radius.md },
  line: { ...type.label, ...steadyDigits, textAlign: 'center' },
  pay: { margin: 20, marginTop: space.md },
});
