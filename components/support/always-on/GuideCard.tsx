/*
 * Draws one card of the guide: a coloured heading, its paragraphs in order, and below them
 * whatever children are given, such as a button.
 */
import type { ReactNode } from 'react';
import { StyleSheet, Text } from 'react-native';

import { space, theme, type } from '@/components/theme';
import { Card } from '@/components/ui';

interface GuideCardProps {
  heading: string;
  /** Of the heading. */
  color: string;
  /** Draws the edge in the heading's colour too. */
  stressed?: boolean;
  /**
   * The text is also the React key, so a paragraph must not occur twice in one card.
   */
  paragraphs: readonly string[];
  children?: ReactNode;
}

/**
 * The edge colour is added after the card's own style and thus applies only when stressed is set.
 */
export function GuideCard({ heading, color, stressed = false, paragraphs, children }: GuideCardProps) {
  return (
    <Card style={[styles.card, stressed && { borderColor: color }]}>
      <Text accessibilityRole="header" style={[type.heading, { color }]}>
        {heading}
      </Text>
      {paragraphs.map((text) => (
        <Text key={text} style={[styles.text, { color: theme().textSecondary }]}>
          {text}
        </Text>
      ))}
      {children}
    </Card>
  );
}

const styles = StyleSheet.create({
  card: { gap: space.sm },
  text: { ...type.body, lineHeight: 24 },
});
