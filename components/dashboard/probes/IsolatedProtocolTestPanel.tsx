/*
 * Draws a collapsible panel for trying out the protocols of one node, while the test itself runs
 * in a flow object outside React. The flow is made once for each mount; every render reads its
 * store, and describeProtocolTest turns that state and the current host into rows and flags.
 * Presses go back to the flow, and a change in its store brings the next render.
 */
import { useEffect, useLayoutEffect, useState, useSyncExternalStore } from 'react';

import { createProtocolTest, describeProtocolTest, type ProtocolTestHost } from '@/utils/diagnostics/protocol-test';

import { PanelButton } from './PanelButton';
import { PanelCard, PanelNote } from './PanelCard';
import { ProtocolLine } from './ProtocolLine';

const ID = 'dashboard.isolatedProtocolTestPanel';

interface IsolatedProtocolTestPanelProps extends ProtocolTestHost {
  defaultExpanded?: boolean;
}

/** Tests the protocols of a node one by one, each through a tunnel of its own. */
export function IsolatedProtocolTestPanel({ defaultExpanded = false, ...host }: IsolatedProtocolTestPanelProps) {
  const [isExpanded, setExpanded] = useState(defaultExpanded);
  const [flow] = useState(() => createProtocolTest(host));
  const state = useSyncExternalStore(flow.store.subscribe, flow.store.get);
  // Without a dependency list this runs after each commit, because `host` is a new object at every
  // render while the flow was built from the first one. As a layout effect it comes before the
  // effect below, which thus finds the flow up to date.
  useLayoutEffect(() => flow.follow(host));

  // Each look costs a ticket, so a mere redraw must not lead to one.
  const { nodeId, buildBaseConfig } = host;
  // Opening the panel or changing the node asks again. The parent must keep `buildBaseConfig`
  // identical between renders, or a redraw would ask too. What resolveAvailability returns serves
  // as the cleanup.
  useEffect(
    () => (isExpanded ? flow.resolveAvailability({ nodeId, buildBaseConfig }) : undefined),
    [flow, isExpanded, nodeId, buildBaseConfig],
  );

  const { summary, rows, showsRestoreHint, showsReconnect } = describeProtocolTest(state, host);
  return (
    <PanelCard
      isExpanded={isExpanded}
      onToggle={() => setExpanded(!isExpanded)}
      spokenName="協議測試工具"
      summary={summary}
      testID={ID}
      title="診斷工具 (協議測試)"
    >
      <PanelNote>測試會暫時停用你的連線，逐一驗證每個協議的可用性，結束後你需要手動按「連線」恢復正常使用。</PanelNote>
      {rows.map((row) => (
        <ProtocolLine key={row.id} onTest={() => void flow.test(row.id)} row={row} testID={`${ID}.row.${row.id}`} />
      ))}
      {showsRestoreHint && (
        <PanelNote testID={`${ID}.restoreHint`}>測試結束，請按底部「連線」按鈕恢復正常 VPN 連線。</PanelNote>
      )}
      {showsReconnect && (
        <PanelButton accessibilityLabel="重新连接" label="重新连接" onPress={flow.reconnect} testID={`${ID}.reconnect`} />
      )}
    </PanelCard>
  );
}
