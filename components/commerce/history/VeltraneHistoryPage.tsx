/*
 * Shows how purchases, manual grants and revocations changed the membership, one card for each
 * record. The body picks between loading, failure and the list, while the page frame with its back
 * button stays the same around them. Texts arrive ready in the cards, so nothing is worked out
 * here.
 */
import { StyleSheet, Text, View } from 'react-native';

import { CommercePage, FactRow, LoadingState, StateCard } from '@/components/commerce/widgets';
import { minTouch, radius, space, theme, type } from '@/components/theme';
import { Badge, Card, MainButton } from '@/components/ui';
import type { HistoryCard, HistoryState } from '@/utils/commerce/history';

interface HistoryPageProps {
  onBack: () => void;
  state: HistoryState['state'];
  /**
   * Each card's key must be unique in the list, across the pages loaded so far.
   */
  cards: readonly HistoryCard[];
  hasMore: boolean;
  loadingMore: boolean;
  onLoadMore: () => void;
  onRetry: () => void;
}

export function VeltraneHistoryPage(props: HistoryPageProps) {
  return (
    <CommercePage onBack={props.onBack} title="权益历程">
      <HistoryBody {...props} />
    </CommercePage>
  );
}

/**
 * Loading and error replace the whole list, including cards that are already there. Fetching a
 * further page is therefore told by loadingMore, which only makes the button busy and leaves the
 * cards in view. The failure text says outright that a failed read does not mean there are no
 * records.
 */
function HistoryBody({ state, cards, hasMore, loadingMore, onLoadMore, onRetry }: HistoryPageProps) {
  if (state === 'loading') return <LoadingState text="正在读取权益记录…" />;
  if (state === 'error') {
    return <StateCard onRetry={onRetry} text="读取失败不代表没有权益，请重新读取。" title="权益记录读取失败" />;
  }
  const palette = theme();
  return (
    <>
      <View style={[styles.intro, { backgroundColor: palette.primaryLight }]}>
        <Text style={[type.label, { color: palette.primaryDark }]}>记录购买、人工发放及撤销对有效期的影响。</Text>
      </View>
      {cards.length === 0 && <StateCard icon="history" title="暂无权益记录" />}
      {cards.map((card) => (
        <GrantCard card={card} key={card.key} />
      ))}
      {hasMore && <MainButton busy={loadingMore} label="加载更多" onPress={onLoadMore} tone="plain" />}
    </>
  );
}

/**
 * Rows are keyed by label, so a label may occur once in a card. The revoked flag sets just the
 * badge's colour, as its wording comes in statusLabel. A card without onOpenOrder gets no button.
 */
function GrantCard({ card: { title, revoked, statusLabel, rows, onOpenOrder } }: { card: HistoryCard }) {
  const palette = theme();
  return (
    <Card style={styles.card} testID="history.grant">
      <View style={[styles.head, { borderBottomColor: palette.divider }]}>
        <Text style={[styles.title, { color: palette.textPrimary }]}>{title}</Text>
        <Badge label={statusLabel} tone={revoked ? 'bad' : 'good'} />
      </View>
      {rows.map((row) => (
        <FactRow key={row.label} {...row} />
      ))}
      {onOpenOrder && <MainButton label="查看原订单" onPress={onOpenOrder} style={styles.order} tone="plain" />}
    </Card>
  );
}

const styles = StyleSheet.create({
  intro: { padding: 12, borderRadius: radius.md },
  card: { gap: space.sm },
  head: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.sm,
    paddingBottom: 12,
    marginBottom: space.xs,
    borderBottomWidth: 1,
  },
  title: { ...type.heading, flex: 1 },
  order: { minHeight: minTouch - 4, marginTop: space.xs, borderRadius: radius.md },
});
