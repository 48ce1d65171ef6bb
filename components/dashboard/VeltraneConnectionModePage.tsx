/*
 * Shows the routing modes as a radio group and reports a press through onSelect, keeping no choice
 * of its own. The mark follows current and the spinner follows pendingTarget, so a press changes
 * nothing lasting on screen until the owner passes new props. While a target is pending all rows
 * are locked. The header's back button and the hardware back share one handler.
 */
import { StyleSheet, Text, View } from 'react-native';

import { GlobalIcon, SmartIcon } from '@/components/branded/mode-icons';
import { minTouch, radius, shadows, space, type } from '@/components/theme';
import { Header, Icon, Screen, ScreenBody, Spinner, Touchable } from '@/components/ui';
import { useHardwareBack } from '@/hooks/useHardwareBack';
import type { VeltraneConnectionModePageProps } from '@/utils/dashboard';
import { CONNECTION_MODE_TITLE, MODE_NEXT_CONNECT_HINT, ROUTING_MODE_COPY } from '@/utils/routing/mode';

/** The page looks the same under every brand. */
const colors = {
  ground: '#f3faf6',
  card: '#ffffff',
  edge: '#dfece5',
  chosen: '#e9f9f0',
  green: '#0a8f4d',
  darkGreen: '#07603a',
  tile: '#dcf5e7',
  ink: '#10243a',
  muted: '#5b6c80',
  idle: '#b3c2ba',
};

/**
 * The order here is the order on screen. Each mode needs an entry in ROUTING_MODE_COPY, from which
 * its row takes the name and description; the const assertion keeps the modes literal, so they can
 * serve as keys there.
 */
const MODES = [
  { mode: 'smart', Icon: SmartIcon },
  { mode: 'global', Icon: GlobalIcon },
] as const;

/** Where the member says which traffic takes the tunnel. */
export function VeltraneConnectionModePage(props: VeltraneConnectionModePageProps) {
  const { current, pendingTarget, showNextConnectHint, onSelect, onBack } = props;
  useHardwareBack(onBack);
  return (
    <Screen background={[colors.ground, colors.ground]}>
      <Header backLabel="返回设置" onBack={onBack} title={CONNECTION_MODE_TITLE} />
      <ScreenBody>
        <View accessibilityRole="radiogroup" style={styles.card}>
          {MODES.map(({ mode, Icon }) => {
            // Within this callback Icon is the mode's own picture and hides the Icon imported from
            // the ui components, which RadioMark still uses.
            const { name, description } = ROUTING_MODE_COPY[mode];
            const isCurrent = mode === current;
            // Current and pending are told apart: with current 'smart' and pendingTarget 'global',
            // smart keeps its tint and check while global spins and is announced as busy. A row
            // that is both shows the spinner in place of its mark.
            const isPending = mode === pendingTarget;
            return (
              <Touchable
                accessibilityLabel={`${name}，${description}`}
                accessibilityRole="radio"
                accessibilityState={{ selected: isCurrent, checked: isCurrent, busy: isPending }}
                disabled={pendingTarget !== null}
                key={mode}
                onPress={() => onSelect(mode)}
                style={[styles.row, isCurrent && styles.chosen]}
              >
                <View style={[styles.tile, isCurrent && styles.chosenTile]}>
                  <Icon color={colors.darkGreen} />
                </View>
                <View style={styles.texts}>
                  <Text style={[type.strong, { color: colors.ink }]}>{name}</Text>
                  <Text style={[type.label, { color: colors.muted }]}>{description}</Text>
                </View>
                <View style={styles.end}>
                  {isPending ? <Spinner color={colors.green} /> : <RadioMark on={isCurrent} />}
                </View>
              </Touchable>
            );
          })}
        </View>
        {showNextConnectHint && <Text style={[type.label, styles.hint]}>{MODE_NEXT_CONNECT_HINT}</Text>}
      </ScreenBody>
    </Screen>
  );
}

/**
 * Only a drawing: the role and the selected state sit on the row around it.
 */
function RadioMark({ on }: { on: boolean }) {
  return (
    <View style={[styles.mark, on && styles.markOn]}>
      {on && <Icon color={colors.card} name="check" size={16} />}
    </View>
  );
}

/**
 * The end column is as wide as the mark, 24, so the texts don't shift when a spinner takes its
 * place. A chosen row is tinted, and its tile turns to the card's white to stand out from it.
 */
const styles = StyleSheet.create({
  card: {
    overflow: 'hidden',
    gap: 2,
    padding: 6,
    borderRadius: radius.xl,
    borderWidth: 1,
    borderColor: colors.edge,
    backgroundColor: colors.card,
    ...shadows.card,
  },
  row: {
    minHeight: minTouch + 28,
    flexDirection: 'row',
    alignItems: 'center',
    gap: 12,
    padding: 12,
    borderRadius: radius.lg,
  },
  chosen: { backgroundColor: colors.chosen },
  tile: {
    width: 44,
    height: 44,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radius.md,
    backgroundColor: colors.tile,
  },
  chosenTile: { backgroundColor: colors.card },
  texts: { flex: 1, gap: 2 },
  end: { width: 24, alignItems: 'center' },
  mark: {
    width: 24,
    height: 24,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: 12,
    borderWidth: 2,
    borderColor: colors.idle,
  },
  markOn: { borderColor: colors.green, backgroundColor: colors.green },
  hint: { marginTop: space.md, textAlign: 'center', color: colors.muted },
});
