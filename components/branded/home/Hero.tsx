/*
 * Puts the map, the connect button, the state pill and the subtitle one below the other and gives
 * them their props. The line from the dashboard is translated into a button state once, and button
 * and pill both work from it, together with the same exhausted and waiting flags. Nothing is
 * stored here; taps go to the handlers in the props.
 */
import { StyleSheet, View } from 'react-native';

import { type } from '@/components/theme';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { useWarmResumeText } from '@/hooks/useWarmResumeText';
import type { VeltraneHomeProps } from '@/utils/dashboard';

import { ConnectButton } from './ConnectButton';
import { type HomeLayout } from './layout';
import { glowOf, isWaiting, lineLooks, subtitleOf } from './state';
import { StatePill } from './StatePill';
import { SubtitleLine } from './SubtitleLine';
import { WorldMap } from './WorldMap';

/** What the page is about: the one button, and a line that says how things stand. */
export function Hero({ layout, ...props }: VeltraneHomeProps & { layout: HomeLayout }) {
  const { line, isBusy, isInitialSyncing, warmResumePhase = 'idle' } = props;
  const state = lineLooks[line].button;
  // Label and handler of the button both hang on this flag, so what it says and what it does
  // change together.
  const offersConnect = state === 'disconnected' || state === 'connecting';
  const reducedMotion = useReducedMotion();
  // The subtitle is built from the phase that this hook returns, not from the incoming one, so
  // that text and opacity belong together.
  const { shownPhase, opacity } = useWarmResumeText(warmResumePhase, reducedMotion);

  // Counts while disconnected only; a missing quota is taken as not used up.
  const exhausted = state === 'disconnected' && props.periodQuota?.exhausted === true;
  const waiting = isWaiting(props);
  return (
    <View style={[styles.hero, { minHeight: layout.heroHeight }]}>
      <WorldMap faint={layout.tiny} />
      <ConnectButton
        checking={line === 'checking' || props.isAskingTraffic === true}
        disabled={isBusy || isInitialSyncing}
        exhausted={exhausted}
        glow={glowOf(props)}
        label={offersConnect ? '快速连线' : '断开连接'}
        onPress={offersConnect ? props.onConnect : props.onDisconnect}
        reducedMotion={reducedMotion}
        scale={props.confirmationScale}
        size={layout.buttonSize}
        state={state}
        waiting={waiting}
      />
      <View pointerEvents="none" style={styles.pill}>
        <StatePill exhausted={exhausted} state={state} waiting={waiting} />
      </View>
      {/* Room for two lines, so that a longer text moves nothing. */}
      <View style={[styles.subtitle, { minHeight: 2 * type.label.lineHeight * layout.fontScale }]}>
        <SubtitleLine {...subtitleOf(props, shownPhase)} onPress={props.pendingSyncHint?.onAction} opacity={opacity} />
      </View>
    </View>
  );
}

/**
 * The negative margin lifts the pill onto the lower edge of the button.
 */
const styles = StyleSheet.create({
  hero: { alignItems: 'center' },
  pill: { marginTop: -14, marginBottom: 4 },
  subtitle: { marginBottom: -8 },
});
