import type { Animated } from 'react-native';
import { StyleSheet, View } from 'react-native';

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

function Page({ page }: { page: PageView }) {
  switch (page.name) {
    case 'home':
      return <VeltraneHome {...page.props} />;
    case 'servers':
      return <VeltraneServerList {...page.props} />;
    case 'settings':
      return <VeltraneSettingsPage {...page.props} />;
  }
}

function Overlay({ overlay }: { overlay: OverlayView }) {
  switch (overlay.name) {
    case 'connError':
      return <VeltraneConnectionError {...overlay.props} />;
    case 'feedback':
      return <VeltraneFeedback {...overlay.props} />;
    case 'networktest':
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
  return (
    <View style={styles.screen}>
      <View aria-hidden={overlay !== null} style={styles.screen}>
        <KeloScreenBoundary label="kelo-main" minHeight={400} resetKeys={[page.name]}>
          <Page page={page} />
        </KeloScreenBoundary>
      </View>
      {overlay && (
        <View style={StyleSheet.absoluteFill}>
          <Overlay overlay={overlay} />
        </View>
      )}
      <ToastOverlay {...toast} />
    </View>
  );
}

const styles = StyleSheet.create({ screen: { flex: 1 } });
