/*
 * Draws one order as a card: name and status, amount, order details, and the actions open to the
 * member. What may be done is decided before the card gets here: a missing callback, an empty text
 * or a false flag leaves its part out. The small components below exist for the actions, and only
 * the resume button has state of its own.
 */
import { StyleSheet, Text, View } from 'react-native';

import { FactRow, openSupportChat } from '@/components/commerce/widgets';
import { minTouch, radius, space, steadyDigits, theme, type } from '@/components/theme';
import { Badge, Card, Icon, MainButton, TextButton, Touchable, type BadgeTone } from '@/components/ui';
import { useSingleRun } from '@/hooks/useSingleRun';
import { SUPPORT_TG_HANDLE } from '@/settings/support';
import type { OrderCard } from '@/utils/commerce/orders';

/**
 * Maps the tones of an order to those of the badge. The Record type demands an entry for each
 * order tone, so a new one fails to compile until it is given a colour here.
 */
const BADGE_TONES: Record<OrderCard['tone'], BadgeTone> = {
  info: 'quiet',
  success: 'good',
  warning: 'warning',
  danger: 'bad',
};

/**
 * Copying and resuming depend on their callbacks, the support link on showSupport. An order
 * without onResume, as when payments are switched off, still shows its status and amount but no
 * 继续付款.
 */
export function OrderCardView({ card }: { card: OrderCard }) {
  const palette = theme();
  return (
    <Card testID={`order.${card.orderId}`}>
      <View style={styles.row}>
        <Text style={[type.heading, styles.fill, { color: palette.textPrimary }]}>{card.name}</Text>
        <Badge label={card.label} tone={BADGE_TONES[card.tone]} />
      </View>
      <Text style={[styles.amount, { color: palette.textPrimary }]}>{card.amountText}</Text>
      <View style={[styles.row, styles.meta]}>
        <Text style={[type.label, styles.fill, { color: palette.textMuted }]}>{card.meta}</Text>
        {card.onCopyOrderNo && <CopyButton onPress={card.onCopyOrderNo} />}
      </View>
      <View style={[styles.details, { borderTopColor: palette.divider }]}>
        <FactRow label="建立时间" value={card.createdAt} />
        {card.desc !== '' && <Text style={[type.label, { color: palette.textSecondary }]}>{card.desc}</Text>}
      </View>
      {card.onResume && <ResumeButton onResume={card.onResume} />}
      {card.showSupport && <SupportLink />}
    </Card>
  );
}

/** The order is asked about first, which takes a while on a poor network. */
function ResumeButton({ onResume }: { onResume: () => Promise<void> }) {
  // The press goes through run and not straight to onResume, because isAsking comes from the same
  // hook and makes the button busy.
  const [isAsking, run] = useSingleRun();
  return <MainButton busy={isAsking} label="继续付款" onPress={() => run(onResume)} style={styles.resume} />;
}

/** Drawn small, in a touch area of full height. */
function CopyButton({ onPress }: { onPress: () => void }) {
  // The label 复制单号 says more than the visible 复制, which alone would not tell a screen reader what
  // is copied.
  const { primary, connectedBorder } = theme();
  return (
    <Touchable accessibilityLabel="复制单号" onPress={onPress} style={styles.copyArea}>
      <View style={[styles.copy, { borderColor: connectedBorder }]}>
        <Icon color={primary} name="content-copy" size={13} />
        <Text style={[type.caption, { color: primary }]}>复制</Text>
      </View>
    </Touchable>
  );
}

/**
 * Announced as a link, since it leads to the support chat and does not act on the order.
 */
function SupportLink() {
  return (
    <TextButton
      accessibilityRole="link"
      icon={<Icon color={theme().primary} name="support-agent" size={18} />}
      label={`联系客服 ${SUPPORT_TG_HANDLE}`}
      labelStyle={styles.supportText}
      onPress={openSupportChat}
      style={styles.support}
    />
  );
}

/**
 * The meta row and the copy area share one minimum height, so a one-line row stays as tall without
 * the copy button as with it. The fill style gives the text the spare width and pushes the badge
 * or the button to the right edge.
 */
const styles = StyleSheet.create({
  fill: { flex: 1 },
  row: { flexDirection: 'row', alignItems: 'center', gap: space.sm },
  amount: { ...type.title, ...steadyDigits, marginTop: space.sm },
  meta: { minHeight: minTouch - 4 },
  copyArea: { minHeight: minTouch - 4, justifyContent: 'center' },
  copy: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.xs,
    paddingHorizontal: 10,
    paddingVertical: space.xs,
    borderWidth: 1,
    borderRadius: radius.pill,
  },
  details: { gap: space.sm, paddingTop: 12, borderTopWidth: 1 },
  resume: { alignSelf: 'flex-end', minWidth: 120, minHeight: minTouch, marginTop: 12 },
  // Its touch area reaches into the card's padding.
  support: { alignSelf: 'flex-start', maxWidth: '100%', paddingHorizontal: 0, marginBottom: -12 },
  supportText: { ...type.label, fontWeight: '600', flexShrink: 1 },
});
