/*
 * Tells the buyer, before payment, where to ask for free test traffic and that payments are not
 * refunded. The support handle within the sentence is a link that opens the chat.
 */
import { StyleSheet, Text, View } from 'react-native';

import { radius, space, theme, type } from '@/components/theme';
import { Icon } from '@/components/ui';
import { openUrl } from '@/platform/open-url';
import { SUPPORT_TG_HANDLE, SUPPORT_TG_URL } from '@/settings/support';

export function openSupportChat(): void {
  // Where nothing opens the link, the handle on the page still tells whom to write to.
  openUrl(SUPPORT_TG_URL).catch(() => {});
}

/** What a member should know before he pays. */
export function PurchaseNotice() {
  const palette = theme();
  // The link is nested in the sentence's Text so that it wraps along with the words. The {' '}
  // pieces keep the spaces beside it, which JSX would drop at the line breaks.
  return (
    <View style={[styles.box, { backgroundColor: palette.protectedBadgeBg, borderColor: palette.primaryLight }]}>
      <Icon color={palette.primary} name="info-outline" size={18} />
      <Text style={[styles.text, { color: palette.textSecondary }]}>
        可联系 TG 客服{' '}
        <Text accessibilityRole="link" onPress={openSupportChat} style={[styles.link, { color: palette.primaryDark }]}>
          {SUPPORT_TG_HANDLE}
        </Text>{' '}
        申请免费测试流量。未测试也可购买。付款完成后不退款，所有支付方式均适用。
      </Text>
    </View>
  );
}

const styles = StyleSheet.create({
  box: { flexDirection: 'row', gap: space.sm, padding: 12, borderRadius: radius.md, borderWidth: 1 },
  text: { ...type.caption, lineHeight: 18, flex: 1 },
  link: { fontWeight: '700', textDecorationLine: 'underline' },
});
