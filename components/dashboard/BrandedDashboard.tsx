/*
 * Puts the dashboard together from a finished view: the current page, an overlay if there is one,
 * and the toast on top. The view is rebuilt often, so the page sits behind a memo that compares
 * its props by content and skips redraws while covered. Overlays have no such guard and render
 * each time. An overlay does not unmount the page, which therefore keeps its own state, such as an
 * open search.
 */
import { memo } from 'react';
import type { Animated } from 'react-native';
import { StyleSheet, View } from 'react-native';

import { useHomeLayout } from '@/components/branded/home/layout';
import KeloScreenBoundary from '@/components/branded/KeloScreenBoundary';
import VeltraneConnectionError from '@/components/branded/VeltraneConnectionError';
import VeltraneFeedback from '@/components/branded/VeltraneFeedback';
import VeltraneHome from '@/components/branded/VeltraneHome';
import VeltraneNetworkTest from '@/components/branded/VeltraneNetworkTest';
import VeltraneServerList from '@/components/branded/VeltraneServerList';
import VeltraneSettingsPage from '@/components/branded/VeltraneSettingsPage';
import type { ToastMessage } from '@/hooks/useToastOverlay';
import type { DashboardView, OverlayView, PageView } from '@/utils/dashboard';

import { IsolatedProtocolTestPanel } from './probes/IsolatedProtocolTestPanel';
import { ToastOverlay } from './ToastOverlay';
import { VeltraneConnectionModePage } from './VeltraneConnectionModePage';

/**
 * Null, arrays, functions and class instances fail this test, so isAlike takes them by identity
 * alone.
 */
const isPlainRecord = (value: unknown): value is Record<string, unknown> =>
  value instanceof Object && Object.getPrototypeOf(value) === Object.prototype;

/** Records are compared by what they hold; lists, handlers and all else must be the very same. */
function isAlike(before: unknown, after: unknown): boolean {
  // Handlers must keep their identity from view to view to pass here; a fresh closure on each tick
  // would redraw the page each tick.
  if (Object.is(before, after)) return true;
  if (!isPlainRecord(before) || !isPlainRecord(after)) return false;
  const keys = Object.keys(before);
  // Equal counts do not prove equal keys: { a: undefined } and { b: 1 } have one each. The `in`
  // check tells a missing key from one that holds undefined.
  return keys.length === Object.keys(after).length && keys.every((key) => key in after && isAlike(before[key], after[key]));
}

interface PageProps {
  page: PageView;
  /** An overlay lies over all of it. */
  isCovered: boolean;
}

/** Every tick of the clock brings a new view. What a covered page misses, it draws once it is seen again. */
const needsNoRedraw = (before: PageProps, after: PageProps) => after.isCovered || isAlike(before.page, after.page);

/**
 * The comparison runs against the props last drawn, not those last skipped, so changes made under
 * an overlay still count once it closes.
 */
const Page = memo(function Page({ page }: PageProps) {
  switch (page.name) {
    case 'home':
      return <VeltraneHome {...page.props} />;
    case 'servers':
      return <VeltraneServerList {...page.props} />;
    case 'settings':
      return <VeltraneSettingsPage {...page.props} />;
  }
}, needsNoRedraw);

/**
 * A new overlay needs its case here; the name also tells TypeScript which props belong to it.
 */
function Overlay({ overlay }: { overlay: OverlayView }) {
  switch (overlay.name) {
    case 'connError':
      return <VeltraneConnectionError {...overlay.props} />;
    case 'feedback':
      return <VeltraneFeedback {...overlay.props} />;
    case 'networktest':
      // The test panel is passed in as an element, with its own props from protocolTest beside the
      // overlay's.
      return (
        <VeltraneNetworkTest {...overlay.props} protocolTestSlot={<IsolatedProtocolTestPanel {...overlay.protocolTest} />} />
      );
    case 'connectionMode':
      return <VeltraneConnectionModePage {...overlay.props} />;
  }
}

interface BrandedDashboardProps {
  view: DashboardView;
  toast: { message: ToastMessage | null; opacity: Animated.Value };
}

/** The shipped brand's dashboard: a page, at most one overlay that covers it, and short notices over both. */
export function BrandedDashboard({ view: { page, overlay }, toast }: BrandedDashboardProps) {
  const { belowBanner } = useHomeLayout();
  // The name is checked before the props because only the home page is known to have
  // isNetworkOffline. When its offline banner shows, the toast moves below it; otherwise top is
  // left undefined.
  const hasBanner = !overlay && page.name === 'home' && page.props.isNetworkOffline;
  return (
    <View style={styles.screen}>
      <View aria-hidden={overlay !== null} style={styles.screen}>
        <KeloScreenBoundary label="kelo-main" minHeight={400} resetKeys={[page.name]}>
          <Page isCovered={overlay !== null} page={page} />
        </KeloScreenBoundary>
      </View>
      {overlay && (
        <View style={StyleSheet.absoluteFill}>
          <Overlay overlay={overlay} />
        </View>
      )}
      <ToastOverlay {...toast} top={hasBanner ? belowBanner : undefined} />
    </View>
  );
}

const styles = StyleSheet.create({ screen: { flex: 1 } });
