/*
 * Draws the devices authorized for an account, with the data and the actions all coming from the
 * owner through props. The screen shows one of three things: a spinner, a failure with a retry, or
 * the list, and the last two also carry the sign-out button. The list starts with a summary of the
 * count and the profile, followed by a card for each device, whose button only passes the wish to
 * remove it upwards. The profile has a state and a retry of its own, so its failure leaves the
 * device cards in place.
 */
import { type ReactNode } from 'react';
import { StyleSheet, Text, type TextStyle, useWindowDimensions, View } from 'react-native';

import { BrandColors, minTouch, radius, space, steadyDigits, type } from '@/components/theme';
import { Badge, Card, Header, Icon, MainButton, Screen, ScreenBody, Spinner, TextButton } from '@/components/ui';

import { type DeviceUiItem } from './device-item';
import { type ProfileState } from './useAccountProfile';

interface DeviceManagementProps {
  account: string;
  email: string | null;
  profileState: ProfileState;
  onRetryProfile: () => void;
  devices: readonly DeviceUiItem[];
  /**
   * Shown as given next to `maxDevices`; it is not counted from `devices` here.
   */
  count: number;
  maxDevices: number;
  /**
   * Wins over `loadFailed`: with both set, the spinner shows.
   */
  loading: boolean;
  loadFailed: boolean;
  onRetry: () => void;
  onBack: () => void;
  /**
   * Only asks for the removal. The card changes when the owner sets `removingId` or hands in
   * another list.
   */
  onRequestRemove: (device: DeviceUiItem) => void;
  /** While one device is being removed, none can be chosen. */
  removingId: string | null;
  onLogout: () => void;
  /** The sign-out is running. */
  isLeaving: boolean;
}

/**
 * Still counts as narrow itself: at 360 the remove button goes below the facts, at 361 it stands
 * beside them.
 */
const NARROW_WIDTH = 360;
const BASE_WIDTH = 390;

/** Sizes that shrink with a small window, to the nearest half point. */
function useScaled(): (size: number) => number {
  const { width } = useWindowDimensions();
  // The factor stays between 0.82 and 1, so a window wider than 390 enlarges nothing and one below
  // about 320 shrinks nothing further. At a width of 360 it is about 0.923.
  const factor = Math.min(1, Math.max(0.82, width / BASE_WIDTH));
  // Doubling before the rounding and halving after it gives steps of 0.5. At a width of 360, 18
  // becomes 16.62, doubled 33.23, rounded 33, and so 16.5; at 300 the lower bound makes it 14.76
  // and then 15.
  return (size) => Math.round(size * factor * 2) / 2;
}

export function VeltraneDeviceManagement(props: DeviceManagementProps) {
  const { loading, loadFailed, onBack, onRetry, onLogout, isLeaving } = props;
  // Built once, because both the failure and the list show it: a member can sign out even when the
  // devices cannot be loaded. It is disabled while the sign-out runs, so a second press does not
  // start another.
  const leave = (
    <TextButton
      accessibilityState={{ busy: isLeaving }}
      color={BrandColors.danger}
      disabled={isLeaving}
      icon={isLeaving && <Spinner color={BrandColors.danger} />}
      label="退出登录"
      onPress={onLogout}
      style={styles.leave}
    />
  );
  return (
    <Screen background={[BrandColors.bgStart, BrandColors.bgEnd]}>
      <Header onBack={onBack} title="装置管理" />
      {loading ? (
        <View style={styles.centre}>
          <Spinner size="large" />
          <Text style={styles.note}>正在加载装置列表…</Text>
        </View>
      ) : loadFailed ? (
        <View style={styles.centre}>
          <Icon color={BrandColors.iconDisabled} name="cloud-off" size={48} />
          <Text style={styles.note}>装置列表加载失败，请稍后重试。</Text>
          <View style={styles.choices}>
            <MainButton label="重新加载" onPress={onRetry} />
            {leave}
          </View>
        </View>
      ) : (
        <Devices {...props}>{leave}</Devices>
      )}
    </Screen>
  );
}

/**
 * Takes out what the cards need and passes the rest on to the summary. The children, here the
 * sign-out button, follow the last card, and with no devices they stand right below the summary.
 * `authorizationId` is both the key and what `removingId` is compared with, so it has to be unique
 * in the list.
 */
function Devices({ devices, onRequestRemove, removingId, children, ...summary }: DeviceManagementProps & { children: ReactNode }) {
  return (
    <ScreenBody>
      <View accessibilityLiveRegion="polite" style={styles.column}>
        <Summary {...summary} />
        {devices.map((device) => (
          <DeviceCard
            device={device}
            isBeingRemoved={removingId === device.authorizationId}
            isLocked={removingId !== null}
            key={device.authorizationId}
            onRemove={() => onRequestRemove(device)}
          />
        ))}
        {children}
      </View>
    </ScreenBody>
  );
}

/**
 * Names just the props that the summary reads; the others that arrive with the spread are ignored.
 */
type SummaryProps = Pick<
  DeviceManagementProps,
  'count' | 'maxDevices' | 'profileState' | 'account' | 'email' | 'onRetryProfile'
>;

/**
 * The account line has a text for each profile state, with the retry beside it only after a
 * failure. The email row needs a loaded profile and an address, so a null or empty one leaves no
 * bare label behind.
 */
function Summary({ count, maxDevices, profileState, account, email, onRetryProfile }: SummaryProps) {
  const scaled = useScaled();
  // Shared by the labels, the values and the retry, so that a row keeps one line height. At a
  // width of 360 it is 12.5 on 18.5.
  const identity: TextStyle = { fontSize: scaled(13.5), lineHeight: scaled(20) };
  return (
    <Card>
      <View style={styles.summary}>
        <View style={styles.phone}>
          <Icon color={BrandColors.primary} name="smartphone" size={30} />
          <Icon color={BrandColors.connected} name="verified-user" size={16} style={styles.shield} />
        </View>
        <View style={styles.fill}>
          <Text style={[styles.allowed, { fontSize: scaled(18), lineHeight: scaled(34) }]}>
            已授权 <Text style={[styles.count, { fontSize: scaled(28) }]}>{`${count} / ${maxDevices}`}</Text> 台装置
          </Text>
          <Text style={[styles.quiet, { fontSize: scaled(13), lineHeight: scaled(18) }]}>可主动移除不再使用的装置</Text>
        </View>
      </View>
      <View style={styles.identity}>
        <View style={styles.identityRow}>
          <Text style={[styles.quiet, identity]}>账号：</Text>
          <Text style={[styles.value, identity]}>
            {{ loading: '载入中…', ok: account, failed: '加载失败' }[profileState]}
          </Text>
          {profileState === 'failed' && (
            <TextButton
              accessibilityLabel="重新载入账号信息"
              hitSlop={14}
              label="重试"
              labelStyle={identity}
              onPress={onRetryProfile}
              style={styles.retry}
            />
          )}
        </View>
        {profileState === 'ok' && email && (
          <View style={styles.identityRow}>
            <Text style={[styles.quiet, identity]}>邮箱：</Text>
            <Text style={[styles.value, identity]}>{email}</Text>
          </View>
        )}
      </View>
    </Card>
  );
}

interface DeviceCardProps {
  device: DeviceUiItem;
  /**
   * Fades this card alone.
   */
  isBeingRemoved: boolean;
  /**
   * Disables the button, also on the cards that are not being removed.
   */
  isLocked: boolean;
  onRemove: () => void;
}

function DeviceCard({ device, isBeingRemoved, isLocked, onRemove }: DeviceCardProps) {
  // Read from the window on each render, so the layout follows a rotation or a resized window.
  const isNarrow = useWindowDimensions().width <= NARROW_WIDTH;
  // Pairs of label and value in the order shown. The label is also the key of its row, so no two
  // may be the same.
  const facts = [
    ['平台', device.platform],
    ['APP 版本', device.appVersion],
    ['装置 ID', device.maskedDeviceId],
    ['最后活动', device.lastActive],
  ];
  // In a wide window the facts take the room that the button leaves in the row. In a narrow one
  // neither `besides` nor `fill` applies, and the button goes below them. The current device is
  // marked by selection and a badge, but can be removed like the others.
  return (
    <Card selected={device.isCurrent} style={[styles.device, !isNarrow && styles.besides, isBeingRemoved && styles.leaving]}>
      <View style={!isNarrow && styles.fill}>
        <View style={styles.title}>
          <Text style={styles.name}>{device.name}</Text>
          {device.isCurrent && <Badge label="当前装置" tone="good" />}
        </View>
        {facts.map(([label, value]) => (
          <View key={label} style={styles.fact}>
            <Text style={styles.factLabel}>{label}</Text>
            <Text style={styles.factValue}>{value}</Text>
          </View>
        ))}
      </View>
      <TextButton
        accessibilityLabel={`移除 ${device.name}`}
        color={BrandColors.dangerDark}
        disabled={isLocked}
        label="移除"
        onPress={onRemove}
        style={styles.remove}
      />
    </Card>
  );
}

/**
 * Font sizes that have to shrink with the window are not fixed here: the summary lays its scaled
 * sizes over these styles, so they must come later in the style arrays.
 */
const styles = StyleSheet.create({
  fill: { flex: 1 },
  centre: { flex: 1, alignItems: 'center', justifyContent: 'center', gap: space.md, padding: space.lg },
  note: { ...type.body, textAlign: 'center', color: BrandColors.textSecondary },
  choices: { width: '100%', maxWidth: 360, gap: 12, marginTop: space.sm },
  column: { gap: 12 },
  summary: { flexDirection: 'row', alignItems: 'center', gap: 12 },
  phone: {
    width: 52,
    height: 52,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radius.pill,
    backgroundColor: BrandColors.primaryLightBg,
  },
  shield: { position: 'absolute', right: 8, bottom: 8 },
  allowed: { fontWeight: '600', color: BrandColors.textPrimary },
  count: { ...steadyDigits, fontWeight: '800', color: BrandColors.primary },
  quiet: { color: BrandColors.textMuted },
  identity: { marginTop: 12, paddingTop: 12, gap: 4, borderTopWidth: 1, borderTopColor: BrandColors.divider },
  identityRow: { flexDirection: 'row', alignItems: 'center' },
  // As high as the text around it, so that the card keeps its height.
  retry: { minHeight: 0 },
  value: { flexShrink: 1, minWidth: 0, fontWeight: '600', color: BrandColors.textPrimary },
  // The ground stays white also under this device, whose badge would vanish on a green one.
  device: { gap: 12, backgroundColor: BrandColors.card },
  besides: { flexDirection: 'row', alignItems: 'center' },
  leaving: { opacity: 0.5 },
  title: { flexDirection: 'row', alignItems: 'center', gap: space.sm, marginBottom: 6 },
  name: { ...type.strong, flexShrink: 1, color: BrandColors.textPrimary },
  // With large letters the value goes below its label.
  fact: { flexDirection: 'row', flexWrap: 'wrap', columnGap: space.sm },
  factLabel: { ...type.label, minWidth: '30%', color: BrandColors.textMuted },
  factValue: { ...type.label, ...steadyDigits, flexShrink: 1, color: BrandColors.textSecondary },
  remove: { paddingHorizontal: space.md, borderRadius: radius.md, backgroundColor: BrandColors.exposedBadgeBg },
  leave: { minHeight: minTouch + 6, borderRadius: radius.lg, borderWidth: 1, borderColor: BrandColors.danger },
});
