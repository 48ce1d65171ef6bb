import { type ReactNode } from 'react';
import { StyleSheet } from 'react-native';

import { Header, Screen, ScreenBody } from '@/components/ui';

interface CommercePageProps {
  title: string;
  onBack: () => void;
  children: ReactNode;
  /** Stays below the scrolling part, and keeps clear of the system's bar by itself. */
  footer?: ReactNode;
}

/** A top bar over a scrolling column of cards. */
export function CommercePage({ title, onBack, children, footer }: CommercePageProps) {
  return (
    <Screen edges={footer ? ['top', 'left', 'right'] : undefined}>
      <Header onBack={onBack} title={title} />
      {/* The tab stop lets a keyboard scroll a page that has no control. */}
      <ScreenBody contentContainerStyle={styles.column} tabIndex={0}>
        {children}
      </ScreenBody>
      {footer}
    </Screen>
  );
}

const styles = StyleSheet.create({
  column: { gap: 12 },
});
