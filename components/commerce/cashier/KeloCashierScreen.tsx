/*
 * Shows the payment page of an order inside the app and leaves all decisions to a cashier flow.
 * The route's parameters and the presence of a web view go into `createCashierFlow`; its state
 * comes back and picks what is drawn, while presses, navigation requests, messages and failures of
 * the page go to its methods. `CommerceRoute` wraps the whole screen.
 */
import { useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';

import { CommerceRoute, StateCard } from '@/components/commerce/widgets';
import { space, theme, type, warningColors } from '@/components/theme';
import { Header, Icon, Screen, ScreenBody, Spinner, TextButton } from '@/components/ui';
import { useHardwareBack } from '@/hooks/useHardwareBack';
import { useRouteText } from '@/hooks/useRouteText';
import { useScreenFlow } from '@/hooks/useScreenFlow';
import { createCashierFlow, PAGE_SCRIPT } from '@/utils/commerce/cashier';

import { loadWebView } from './load-web-view';

export function KeloCashierScreen() {
  return (
    <CommerceRoute label="kelo-cashier">
      <Cashier />
    </CommerceRoute>
  );
}

function Cashier() {
  // The loader is passed, not called, so it runs on the first render only. The component keeps its
  // identity, without which React would mount the page anew.
  const [EmbeddedPage] = useState(loadWebView);
  const params = { orderId: useRouteText('orderId'), from: useRouteText('from'), hasWebView: EmbeddedPage !== null };
  const [state, flow] = useScreenFlow((ground) => createCashierFlow(ground, params));
  const { status, pageUrl, closing, pollPaused } = state;
  // The system's button and the one in the header share one way out, so both follow the same
  // closing rules.
  useHardwareBack(flow.close);

  // The order of the checks matters: without a web view a retry could not help, so that card comes
  // first and has no button. An error comes before the missing address, which would otherwise show
  // a spinner for good.
  function body() {
    if (!EmbeddedPage) {
      return (
        <ScreenBody>
          <StateCard icon="web-asset-off" title="当前版本无法内嵌收银台，请返回后重试。" />
        </ScreenBody>
      );
    }
    if (status === 'error') {
      return (
        <ScreenBody>
          <StateCard onRetry={flow.retry} title="收银台读取失败" />
        </ScreenBody>
      );
    }
    if (pageUrl === null) return <Waiting />;
    return (
      <EmbeddedPage
        allowNavigation={flow.allowNavigation}
        injectedScript={PAGE_SCRIPT}
        loadingView={<Waiting />}
        onError={flow.pageFailed}
        onMessage={flow.handleMessage}
        uri={pageUrl}
      />
    );
  }

  return (
    // A payment page may ask for a phone number or a code.
    <Screen avoidKeyboard>
      <Header
        backDisabled={closing}
        backIcon={closing ? <Spinner /> : undefined}
        backLabel="关闭收银台"
        onBack={flow.close}
        title="收银台"
      />
      {pollPaused && status === 'ready' && <PausedBar onQuery={flow.manualQuery} />}
      <View style={styles.body}>{body()}</View>
    </Screen>
  );
}

/** White as a web page is, so that nothing flashes between reading the order and loading its page. */
function Waiting() {
  return (
    <View style={[styles.waiting, { backgroundColor: theme().white }]}>
      <Spinner size="large" />
    </View>
  );
}

/**
 * Drawn only while the status is ready, so it never stands above the error card. A press asks at
 * once; the flow's state then decides whether the bar stays.
 */
function PausedBar({ onQuery }: { onQuery: () => void }) {
  return (
    <View accessibilityLiveRegion="polite" style={styles.bar}>
      <Icon color={warningColors.ink} name="pause-circle-outline" size={18} />
      <Text style={styles.barText}>付款结果自动查询已暂停</Text>
      <TextButton label="手动查询" onPress={onQuery} />
    </View>
  );
}

/**
 * `waiting` fills its parent absolutely, so it covers the same area alone as it does as the page's
 * loading view.
 */
const styles = StyleSheet.create({
  body: { flex: 1 },
  waiting: { ...StyleSheet.absoluteFill, alignItems: 'center', justifyContent: 'center' },
  bar: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.sm,
    paddingLeft: space.md,
    paddingRight: space.sm,
    backgroundColor: warningColors.ground,
  },
  barText: { ...type.label, flex: 1, color: warningColors.ink },
});
