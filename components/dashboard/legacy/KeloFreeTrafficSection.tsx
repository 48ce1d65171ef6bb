/*
 * Shows the free traffic that remains, with a countdown to its next expiry, and leads to the
 * redeem records and to the form for a code. The outer component checks the brand's flag and fills
 * in for a missing reading; the inner one keeps the clock and draws. Because the hooks live in the
 * inner one, the outer can return early without upsetting their order.
 */
import { useRouter } from 'expo-router';
import { useEffect, useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';

import { keloAssets } from '@/components/branded/assets';
import { radius, SharedStyles, space, steadyDigits, theme, type } from '@/components/theme';
import { Card, IconImage, TextButton, Touchable } from '@/components/ui';
import { BRAND_FEATURES } from '@/utils/brand';
import { systemClock } from '@/utils/common/clock';
import { every } from '@/utils/common/timers';
import type { FreeTrafficReading } from '@/utils/plans/quota';
import { formatExpiryCountdown, formatTrafficMb } from '@/utils/plans/redeem';

const ID = 'dashboard.keloFreeTraffic';
const SECOND_MS = 1_000;

/** What is left of redeemed codes, and the way to redeem another; only for a brand that has such codes. */
export function KeloFreeTrafficSection({ freeTraffic }: { freeTraffic: FreeTrafficReading | null }) {
  if (!BRAND_FEATURES.promoCode) return null;
  // Until there is a reading the card shows 0MB and no countdown, so it is present from the start.
  return <FreeTrafficCard nextExpiresAt={freeTraffic?.nextExpiresAt ?? null} remainingMb={freeTraffic?.remainingMb ?? 0} />;
}

function FreeTrafficCard({ remainingMb, nextExpiresAt }: Pick<FreeTrafficReading, 'remainingMb' | 'nextExpiresAt'>) {
  const router = useRouter();
  // Date.now is handed over uncalled, so React calls it for the initial state only.
  const [now, setNow] = useState(Date.now);
  // Ticks only while there is an expiry. The effect returns what every() gives back as its
  // cleanup, so a new expiry or an unmount ends the old timer first. Passing the expiry doesn't
  // stop the ticking; a changed prop does.
  useEffect(() => (nextExpiresAt ? every(SECOND_MS, () => setNow(Date.now()), systemClock) : undefined), [nextExpiresAt]);

  const palette = theme();
  // An empty string means there is nothing to count and hides the line. Two minutes before the
  // expiry it reads 00:02, in hours and minutes.
  const countdown = formatExpiryCountdown(nextExpiresAt, now);
  // Text and border change together: any amount above 0 takes the highlighted pair, and 0 the
  // muted one.
  const [color, borderColor] =
    remainingMb > 0 ? [palette.primaryDark, palette.connectedBorder] : [palette.textMuted, palette.cardBorder];
  return (
    <Card style={[styles.card, { borderColor }]} testID={ID}>
      <Touchable
        accessibilityLabel="查看領取記錄"
        onPress={() => router.push('/(app)/redeem-records')}
        style={styles.records}
        testID={`${ID}.recordsEntry`}
      >
        <IconImage size={36} source={keloAssets.gift} />
        <View style={styles.words}>
          <Text style={SharedStyles.label}>免費流量</Text>
          <View style={styles.amount}>
            <Text style={[type.heading, { color }]} testID={`${ID}.value`}>
              {formatTrafficMb(remainingMb)}
            </Text>
            {countdown !== '' && (
              <Text style={[SharedStyles.label, steadyDigits]} testID={`${ID}.countdown`}>
                剩餘 {countdown}
              </Text>
            )}
          </View>
        </View>
      </Touchable>
      <TextButton
        accessibilityLabel="輸入序號"
        label="🎫 輸入序號"
        labelStyle={type.label}
        onPress={() => router.push('/(app)/redeem-input')}
        style={[styles.redeem, { backgroundColor: palette.primaryLightBg }]}
        testID={`${ID}.inputEntry`}
      />
    </Card>
  );
}

/**
 * The amount row may wrap, so on a narrow card the countdown drops below the figure instead of
 * squeezing it.
 */
const styles = StyleSheet.create({
  card: { flexDirection: 'row', alignItems: 'center', gap: space.sm, paddingVertical: 12 },
  records: { flex: 1, minHeight: 44, flexDirection: 'row', alignItems: 'center', gap: 10 },
  words: { flex: 1 },
  amount: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'baseline', columnGap: space.sm },
  redeem: { minHeight: 44, paddingHorizontal: 12, borderRadius: radius.pill },
});
