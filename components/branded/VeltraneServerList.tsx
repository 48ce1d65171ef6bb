/*
 * Lets the member choose a node, or hand the choice to smart allocation, from a list grouped by
 * country. The nodes and the search text become groups, the groups and their open state become
 * flat list entries, and each entry is drawn as a group head, a node row or a single-node card.
 * Which node is picked and which is in use is worked out from the props on every render, so a
 * choice only goes out through a callback and shows once the props change. A row press passes one
 * check that drops it while a switch is running.
 */
import { useMemo, useState } from 'react';
import { FlatList, useWindowDimensions } from 'react-native';

import { theme } from '@/components/theme';
import { Header, IconButton, IconImage, Screen, ScreenBody } from '@/components/ui';
import { useHardwareBack } from '@/hooks/useHardwareBack';
import { useSteadyHandler } from '@/hooks/useSteadyHandler';
import type { VeltraneServerListProps } from '@/utils/dashboard';

import { keloIcons } from './assets';
import { buildKeloCountryGroups, keloCountryGroupKey } from './country-groups';
import { type Entry, listEntries } from './servers/entries';
import { GroupHead } from './servers/GroupHead';
import { ListNotice } from './servers/ListNotice';
import { nodeState } from './servers/node-state';
import { NodeRow } from './servers/NodeRow';
import { SearchBar } from './servers/SearchBar';
import { SingleNodeCard } from './servers/SingleNodeCard';
import { SmartCard } from './servers/SmartCard';
import { useOpenGroups } from './servers/useOpenGroups';
import VeltraneTabBar from './VeltraneTabBar';

/**
 * Handed to the tab bar for its own tab: this page is already open, so a tap there has nothing to
 * do.
 */
const stay = () => undefined;

/** Where the member picks a node, or leaves the choice to the app. */
export default function VeltraneServerList(props: VeltraneServerListProps) {
  const { nodes, manualRegion, connectedRegion, isConnected, loading, loadFailed, onRetry, switchingRegion } = props;
  const palette = theme();
  const { fontScale } = useWindowDimensions();
  const [searching, setSearching] = useState(false);
  const [text, setText] = useState('');
  // The field keeps the raw text and only the query is cleaned: " Tokyo " searches for "tokyo",
  // and a text of blanks counts as no search.
  const query = text.trim().toLowerCase();
  // Rebuilt only when the nodes or the cleaned query change; a trailing blank typed into the field
  // leaves the groups as they are.
  const groups = useMemo(() => buildKeloCountryGroups(nodes, { query }), [nodes, query]);

  // Gives undefined for no region and also for one that is not in the list, so every use of the
  // result must cope with a missing node.
  const nodeOf = (region: number | null) =>
    region === null ? undefined : nodes.find((node) => node.region === region);
  const picked = nodeOf(manualRegion);
  // The connected region counts only while connected, so that a leftover region marks no node as
  // in use.
  const used = isConnected ? nodeOf(connectedRegion) : undefined;
  const pickedGroup = picked ? keloCountryGroupKey(picked).key : null;
  const usedGroup = used ? keloCountryGroupKey(used).key : null;
  const { isOpen, toggle, forgetSearch } = useOpenGroups(query, pickedGroup);

  function changeText(next: string) {
    setText(next);
    // Both ways to an empty search, deleting the text and closing the field, come through here.
    // Blanks count as empty, in step with the query.
    if (next.trim() === '') forgetSearch();
  }

  function toggleSearch() {
    // Clears the text along with the field; otherwise a query nobody can see would go on narrowing
    // the list.
    if (searching) changeText('');
    setSearching(!searching);
  }

  // The first press of the hardware button closes an open search, the next one leaves the page.
  // The header's back button leaves at once.
  useHardwareBack(() => (searching ? toggleSearch() : props.onBack()));

  const isSmart = manualRegion === null;
  const locked = switchingRegion != null;
  const toggleGroup = useSteadyHandler(toggle);
  const select = useSteadyHandler((region: number) => {
    // Only an explicit false blocks a node. One without the flag, or one that has dropped out of
    // the list, still goes through to the host.
    if (!locked && nodeOf(region)?.available !== false) props.onSelect(region);
  });

  // Grows with the system font but never falls below 74: scale 1 gives 24 + 44 = 68, so 74 holds,
  // while scale 1.5 gives 24 + 66 = 90.
  const minHeight = Math.max(74, Math.ceil(24 + 44 * fontScale));
  const inUseLabel = isSmart ? '智能分配 · 使用中' : '使用中';
  const shared = { inUseLabel, locked, onSelect: select };

  function drawEntry(entry: Entry) {
    const { key, name, code } = entry.group;
    if (entry.kind === 'head') {
      return (
        <GroupHead
          code={code}
          count={entry.group.nodes.length}
          groupKey={key}
          inUseName={key === usedGroup ? used?.name : undefined}
          minHeight={minHeight}
          name={name}
          onToggle={toggleGroup}
          open={entry.open}
          selectedName={key === pickedGroup ? picked?.name : undefined}
        />
      );
    }
    const { node } = entry;
    // Later keys win in this spread, so the shared values and the node's own names replace equal
    // keys from nodeState.
    const state = { ...nodeState(node, props), ...shared, region: node.region, name: node.name, groupName: name };
    if (entry.kind === 'single') return <SingleNodeCard {...state} code={code} minHeight={minHeight} />;
    return (
      <NodeRow {...state} first={entry.first} groupSelected={key === pickedGroup} last={entry.last} sub={node.sub} />
    );
  }

  // The order decides the message. Nodes that exist but are not listed point to the search, and
  // loading comes before failure, so a retry shows as loading even if the failure flag is still
  // set.
  function nothing() {
    if (nodes.length > 0) return <ListNotice text={`找不到符合「${text.trim()}」的节点`} />;
    if (loading) return <ListNotice />;
    if (loadFailed) return <ListNotice onRetry={onRetry} text="节点加载失败，请检查网络后重试" />;
    return <ListNotice text="暂无可用节点" />;
  }

  return (
    <Screen edges={['top', 'left', 'right']}>
      <Header
        backIcon={<IconImage size={24} source={keloIcons['ui003-back']} />}
        onBack={props.onBack}
        right={
          <IconButton accessibilityLabel="搜索" onPress={toggleSearch}>
            <IconImage color={searching ? palette.primary : undefined} size={24} source={keloIcons['ui003-search']} />
          </IconButton>
        }
        title="选择节点"
      />
      {searching && <SearchBar onChange={changeText} text={text} />}
      <FlatList
        ListEmptyComponent={nothing()}
        ListHeaderComponent={
          <SmartCard connectedName={isSmart ? used?.name : undefined} onPress={props.onSmartSelect} selected={isSmart} />
        }
        data={listEntries(groups, isOpen)}
        initialNumToRender={12}
        keyExtractor={(entry) => entry.key}
        renderItem={({ item }) => drawEntry(item)}
        renderScrollComponent={(scroll) => <ScreenBody {...scroll} />}
      />
      <VeltraneTabBar active="servers" onHome={props.onBack} onServers={stay} onSettings={props.onOpenSettings} />
    </Screen>
  );
}
