/*
 * Shows the member's tier, plan end, speed and quota beside an entry to the account, and a link to
 * the orders where there is one. The facts come from the `member` prop, except that a subscription
 * fetched on mount takes the place of the one in the prop once it has been read. The font scale of
 * the system decides whether the two halves stand side by side or one above the other, and the
 * window width trims the text sizes.
 */
import { type ReactNode, useEffect, useState } from 'react';
import { Image, StyleSheet, Text, useWindowDimensions, View } from 'react-native';

import { radius, space, steadyDigits, theme } from '@/components/theme';
import { Card, Icon, IconImage, Touchable } from '@/components/ui';
import type { VeltraneSettingsPageProps } from '@/utils/dashboard';
import { formatRedeemedAt } from '@/utils/plans/redeem';
import { fetchMySubscription, type MemberSubscription, readSubscription } from '@/utils/plans/subscription';

import { keloAssets, keloIcons } from '../assets';
import { Metric } from './Metric';
import { useTextSize } from './useTextSize';

/**
 * A handler left undefined takes its action away: the account entry becomes a plain view, and the
 * link to the orders is not drawn.
 */
interface MemberCardProps {
  member: VeltraneSettingsPageProps['member'];
  onOpenAccount: (() => void) | undefined;
  onOpenOrders: (() => void) | undefined;
}

/** Who the member is, and what the plan gives. */
export function MemberCard({ member, onOpenAccount, onOpenOrders }: MemberCardProps) {
  const palette = theme();
  const textSize = useTextSize();
  const { fontScale } = useWindowDimensions();
  // The hook gives null until an answer has been read, and until then the subscription of the prop
  // is used. A fetched one wins from then on.
  const subscription = useSubscription() ?? member.subscription;
  // A plan that is not ACTIVE gives an empty end. With a subscription at hand that removes the
  // line; with none the line stays, blank, and holds its height so that the facts below do not
  // jump when the date arrives.
  const end = subscription?.status === 'ACTIVE' ? formatRedeemedAt(subscription.validUntil) : '';
  const small = textSize(13.5);
  // From this scale on the entry lies above the facts as a row, which leaves both the full width
  // of the card.
  const stacked = fontScale >= 1.3;
  // Text grows its own line height with the font scale, but a minimum height is plain layout,
  // hence the factor below. For a `small` of 13.5 the line is 18.9 high; at a scale of 1.7 the
  // minimum is 18.9 × 1.7 × 2, about 64.3.
  const lineHeight = small * 1.4;
  // Nobody may know of a plan before the page is open. Its end takes two lines with the largest letters.
  const minHeight = lineHeight * fontScale * (fontScale >= 1.7 ? 2 : 1);
  return (
    <Card style={[styles.card, stacked && styles.stackedCard]}>
      <AccountEntry onPress={onOpenAccount} stacked={stacked}>
        <Image accessible={false} aria-hidden source={keloAssets.logoAvatar} style={styles.avatar} />
        <View style={styles.account}>
          <IconImage size={16} source={keloIcons['ui008-login']} />
          <Text style={[styles.accountText, { color: palette.textPrimary, fontSize: textSize(13) }]}>账号与装置</Text>
        </View>
      </AccountEntry>
      <View style={styles.facts}>
        <Text style={[styles.tier, { color: palette.textPrimary, fontSize: textSize(16) }]}>
          会员等级：<Text style={{ color: palette.primary }}>{member.tier}</Text>
        </Text>
        {(end !== '' || !subscription) && (
          <Text style={[steadyDigits, { color: palette.textSecondary, fontSize: small, lineHeight, minHeight }]}>
            {end && `套餐到期：${end}`}
          </Text>
        )}
        <Metric fontSize={small} green icon="ui008-speed" label="速度：" value={member.speed} />
        <Metric
          danger={member.quotaExhausted === true}
          fontSize={small}
          green={!member.isQuotaUnread}
          icon="ui008-quota"
          label="额度："
          value={member.quota}
        />
        {onOpenOrders && (
          <Touchable accessibilityLabel="购买记录" hitSlop={8} onPress={onOpenOrders} style={styles.orders}>
            <Text style={[styles.ordersText, { color: palette.primary, fontSize: small }]}>购买记录</Text>
            <Icon color={palette.primary} name="chevron-right" size={18} />
          </Touchable>
        )}
      </View>
    </Card>
  );
}

interface AccountEntryProps {
  onPress: (() => void) | undefined;
  stacked: boolean;
  children: ReactNode;
}

/**
 * Both branches share one look, so the entry keeps its shape whether or not it can be pressed.
 * Only the pressable one gets a label, which also names where it leads.
 */
function AccountEntry({ onPress, stacked, children }: AccountEntryProps) {
  const look = [styles.entry, stacked && styles.stackedEntry, { backgroundColor: theme().primaryLightBg }];
  if (!onPress) return <View style={look}>{children}</View>;
  return (
    <Touchable accessibilityLabel="账号与装置，查看装置管理" onPress={onPress} style={look}>
      {children}
    </Touchable>
  );
}

/** Read anew each time the page opens. */
function useSubscription(): MemberSubscription | null {
  const [subscription, setSubscription] = useState<MemberSubscription | null>(null);
  useEffect(() => {
    // An answer that comes after the card has gone is dropped, since the cleanup clears this flag.
    // The empty dependency list below keeps it to one request for each mount.
    let isOpen = true;
    void fetchMySubscription().then((result) => {
      if (isOpen) setSubscription(readSubscription(result));
    });
    return () => {
      isOpen = false;
    };
  }, []);
  return subscription;
}

const styles = StyleSheet.create({
  card: { flexDirection: 'row', gap: space.md, padding: 12 },
  stackedCard: { flexDirection: 'column' },
  entry: { alignItems: 'center', justifyContent: 'center', gap: 10, padding: 12, borderRadius: radius.md },
  stackedEntry: { flexDirection: 'row', justifyContent: 'flex-start' },
  avatar: { width: 56, height: 56 },
  account: { flexDirection: 'row', alignItems: 'center', gap: space.xs },
  accountText: { fontWeight: '600' },
  facts: { flexGrow: 1, flexShrink: 1, justifyContent: 'center', gap: 6 },
  tier: { fontWeight: '700' },
  orders: { minHeight: 32, alignSelf: 'flex-start', flexDirection: 'row', alignItems: 'center' },
  ordersText: { fontWeight: '600' },
});
