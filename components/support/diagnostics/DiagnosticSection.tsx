/*
 * Frames one part of the diagnosis with title, subtitle and, once there are any, its results. The
 * card compares the current phase with its own to decide whether to stand out and show a counter,
 * so the parent can hand the same phase and progress to several cards and needs no flag for each.
 */
import { type ReactNode } from 'react';
import { StyleSheet, Text, View } from 'react-native';

import { BrandColors, space, steadyDigits, type } from '@/components/theme';
import { Card } from '@/components/ui';
import type { DiagnosticPhase, DiagnosticsState } from '@/utils/diagnostics/full-diagnostic';

interface DiagnosticSectionProps {
  title: string;
  subtitle: string;
  phase: DiagnosticPhase;
  /** The phase in which this card is the active one. */
  phaseMatches: DiagnosticPhase;
  /**
   * Drawn as completed/total, for example 2/5, and just while the card is active; at other times
   * the numbers are ignored.
   */
  progress: DiagnosticsState['progress'];
  /** Absent until there is something to show. */
  children?: ReactNode;
}

/**
 * Undefined children leave out the divider and its spacing as well. An empty array counts as
 * present, so a result list without entries still draws the divider.
 */
export function DiagnosticSection({ title, subtitle, phase, phaseMatches, progress, children }: DiagnosticSectionProps) {
  const isActive = phase === phaseMatches;
  return (
    <Card style={isActive && styles.active}>
      <View style={styles.head}>
        <Text accessibilityRole="header" style={styles.title}>
          {title}
        </Text>
        {isActive && <Text style={styles.counter}>{`${progress.completed}/${progress.total}`}</Text>}
      </View>
      <Text style={styles.subtitle}>{subtitle}</Text>
      {children && <View style={styles.content}>{children}</View>}
    </Card>
  );
}

/**
 * The sum of border and padding must stay equal in both states: 2 plus space.md - 1 matches a card
 * with a border of 1 and a padding of space.md. If the card's own measures change, the active
 * style has to follow.
 */
const styles = StyleSheet.create({
  // The wider border takes its room from the padding, so that nothing moves.
  active: { borderWidth: 2, padding: space.md - 1, borderColor: BrandColors.primary },
  head: { flexDirection: 'row', alignItems: 'center', gap: space.sm },
  title: { ...type.strong, flex: 1, fontWeight: '700', color: BrandColors.textPrimary },
  counter: { ...type.label, ...steadyDigits, fontWeight: '700', color: BrandColors.primary },
  subtitle: { ...type.caption, marginTop: 2, color: BrandColors.textMuted },
  content: { gap: 12, marginTop: 12, paddingTop: 12, borderTopWidth: 1, borderTopColor: BrandColors.divider },
});
