/*
 * Renders the node chooser: a heading, a retry button after a failure, and below it a spinner, an
 * error, an empty note or the grouped rows. `Body` picks exactly one of those four, and `Groups`
 * turns the list-wide selection and latency data into plain values for each `NodeRow`. No
 * selection is kept here; a press travels up through `onSelect` and comes back as new props.
 */
import { Fragment, memo, useMemo } from 'react';
import { StyleSheet, Text, View } from 'react-native';

import { SharedStyles, space, theme, type } from '@/components/theme';
import { Icon, Spinner, TextButton } from '@/components/ui';
import { groupAndSortNodes, type NodeGroup, type NodeListProps } from '@/utils/dashboard/legacy/view';
import { getPublicNodeDisplayName } from '@/utils/nodes/public-name';

import { Notice } from '../Notice';
import { NodeRow } from './NodeRow';

export { classifyNodeGroup, NODE_GROUP_LABEL } from '@/utils/dashboard/legacy/view';

/** The nodes to choose from, by group. */
export const NodeList = memo(function NodeList(props: NodeListProps) {
  // The retry button depends on `hasError` alone, so it can be on screen while the body shows the
  // spinner of a new load.
  const { textPrimary, primary } = theme();
  return (
    <View style={styles.list}>
      <View style={styles.head}>
        <Text accessibilityRole="header" style={[type.heading, { color: textPrimary }]}>
          選擇節點
        </Text>
        {props.hasError && (
          <TextButton
            accessibilityLabel="重試載入節點"
            icon={<Icon color={primary} name="refresh" size={18} />}
            label="重試"
            onPress={() => props.onRetry()}
            style={styles.retry}
          />
        )}
      </View>
      <Body {...props} />
    </View>
  );
});

/**
 * Loading outranks the rest: even with nodes at hand or an earlier error, the spinner replaces
 * them until it ends.
 */
function Body(props: NodeListProps) {
  const { textMuted, iconDisabled } = theme();
  const { isLoading, hasError, nodes } = props;
  if (!isLoading && hasError) return <Notice icon="error-outline" text="載入失敗，請檢查網絡連接" tone="error" />;
  // An error has been dealt with above, so nodes left over from an earlier load are not listed
  // after a failed one.
  if (!isLoading && nodes.length > 0) return <Groups {...props} />;
  // Reached while loading, or after a load that succeeded with no nodes.
  return (
    <View style={styles.empty}>
      {isLoading ? <Spinner size="large" /> : <Icon color={iconDisabled} name="cloud-off" size={36} />}
      <Text style={[type.body, { color: textMuted }]}>{isLoading ? '載入中...' : '暫無可用節點'}</Text>
    </View>
  );
}

/**
 * With a connection, region 3 selected and 5 pending, row 3 is active and connected and row 5
 * awaits the switch. Without a connection row 3 is merely active and row 5 is unmarked. A pending
 * id equal to the selected one does not count as a switch. A node missing from `latencyMap` gets
 * null and is not measuring.
 */
function Groups({ nodes, groupedNodes, selectedRegion, pendingRegion, isConnected, latencyMap, onSelect }: NodeListProps) {
  // Groups prepared by the caller win; otherwise the grouping is done here, and again only when
  // one of the two inputs is a new reference.
  const sections = useMemo(() => groupedNodes ?? groupAndSortNodes(nodes), [groupedNodes, nodes]);
  return sections.map(({ group, label, nodes: rows }) => (
    <Fragment key={group}>
      <GroupHeader group={group} label={label} />
      {rows.map((row) => (
        <NodeRow
          key={row.id}
          id={row.id}
          isActive={row.id === selectedRegion}
          isConnectedToThis={isConnected && row.id === selectedRegion}
          isPendingSwitch={isConnected && row.id === pendingRegion && row.id !== selectedRegion}
          latency={latencyMap?.[row.id]?.latency ?? null}
          measuring={latencyMap?.[row.id]?.measuring ?? false}
          nodeDisplayName={getPublicNodeDisplayName(row)}
          onSelect={onSelect}
          testIdBase="dashboard"
        />
      ))}
    </Fragment>
  ));
}

/**
 * Grouped into one accessible element, so a screen reader stops once at the label and not at the
 * lines.
 */
const GroupHeader = memo(function GroupHeader({ group, label }: { group: NodeGroup; label: string }) {
  const rule = [styles.rule, { backgroundColor: theme().radioInactive }];
  return (
    <View accessibilityRole="header" accessible style={styles.group} testID={`dashboard.nodeGroup.${group}.header`}>
      <View style={[rule, styles.shortRule]} />
      <Text style={SharedStyles.label}>{label}</Text>
      <View style={[rule, styles.longRule]} />
    </View>
  );
});

/**
 * The short rule is fixed at 12 and the long one fills the rest, which puts the label near the
 * left edge.
 */
const styles = StyleSheet.create({
  list: { gap: space.sm, marginTop: space.xs },
  head: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between', paddingLeft: space.xs },
  // Its touch area reaches beyond the heading's line, which keeps its height.
  retry: { marginVertical: -12 },
  empty: { alignItems: 'center', gap: 12, paddingVertical: space.xl },
  group: { flexDirection: 'row', alignItems: 'center', gap: space.sm, paddingHorizontal: space.xs, paddingTop: 2 },
  rule: { height: StyleSheet.hairlineWidth, opacity: 0.7 },
  shortRule: { width: 12 },
  longRule: { flex: 1 },
});
