/*
 * Shows the announcement dialog in whichever phase its host hands down: loading, failed or showing
 * a text. The host owns the phase and changes it through the callbacks; the dialog only keeps a
 * copy of the last open state to draw while it fades. Head and footer stay fixed around a
 * scrolling middle, and a retry is offered only after a failure. Once an announcement is on show,
 * its id is reported back.
 */
import { useEffect, useState } from 'react';
import { Modal, ScrollView, StyleSheet, Text, View } from 'react-native';

import { BrandColors, minTouch, radius, SharedStyles, space, type } from '@/components/theme';
import { Icon, IconButton, MainButton, Spinner, useInsets } from '@/components/ui';
import { useOpenDialog } from '@/hooks/useOpenDialog';
import type { Announcement } from '@/utils/announcements';

const OPEN_ERROR_TEXT = '暂时无法加载，请稍后再试';
/** Above and below the tallest card: room for the home page's two bars. */
const MARGIN = 64;

/**
 * Only the show phase carries an announcement, so the phase must be checked before the text is
 * read.
 */
export type DialogState = { phase: 'closed' | 'loading' | 'error' } | { phase: 'show'; announcement: Announcement };

interface AnnouncementDialogProps {
  state: DialogState;
  onClose: () => void;
  onRetry: () => void;
  onShown: (id: number) => void;
}

/** The day on the phone's calendar, as "2026.03.09"; empty for what is no time. */
function formatPublishedAt(time: string): string {
  const date = new Date(time);
  // An unreadable time gives a date whose getTime is NaN; without this check the card would show
  // "0NaN.NaN.NaN".
  if (Number.isNaN(date.getTime())) return '';
  const pad = (value: number, digits: number) => String(value).padStart(digits, '0');
  // These getters use the phone's time zone: 2026-03-08T16:30:00Z reads "2026.03.09" at UTC+8 but
  // "2026.03.08" in London. Months count from 0, hence the + 1.
  return `${pad(date.getFullYear(), 4)}.${pad(date.getMonth() + 1, 2)}.${pad(date.getDate(), 2)}`;
}

function Content({ state }: { state: DialogState }) {
  if (state.phase === 'show') {
    const date = formatPublishedAt(state.announcement.publishedAt);
    return (
      <>
        {date !== '' && <Text style={styles.date}>{date}</Text>}
        <Text selectable style={styles.body}>
          {state.announcement.body}
        </Text>
      </>
    );
  }
  // Everything but show and error gets the spinner, also the closed state that is drawn before the
  // first opening, when the dialog is not visible.
  const hasFailed = state.phase === 'error';
  return (
    <View aria-live={hasFailed ? 'assertive' : 'polite'} style={styles.notice}>
      {hasFailed ? (
        <Icon color={BrandColors.warning} name="warning-amber" size={36} />
      ) : (
        <Spinner size="large" />
      )}
      <Text style={styles.noticeText}>{hasFailed ? OPEN_ERROR_TEXT : '正在加载公告…'}</Text>
    </View>
  );
}

export default function AnnouncementDialog({ state, onClose, onRetry, onShown }: AnnouncementDialogProps) {
  const { top, bottom } = useInsets();
  const isOpen = state.phase !== 'closed';
  useOpenDialog(isOpen);
  // While it fades out, the dialog goes on showing what it showed.
  const [drawn, setDrawn] = useState(state);
  // Setting state during the render makes React start over before anything is painted, so no
  // outdated frame appears. On the next pass both are the same object, which ends the repetition.
  // A closed state is never copied, and that keeps the old content through the fade.
  if (isOpen && drawn !== state) setDrawn(state);
  // Taken from the drawn copy, as is the retry button; with the live state the title would jump
  // back to the general word as soon as closing begins.
  const title = drawn.phase === 'show' ? drawn.announcement.title : '公告';

  // Taken from the live state instead, so a dialog that is fading out reports nothing.
  const shownId = state.phase === 'show' ? state.announcement.id : null;
  // Depends on the id rather than the object, so a new object with the same id is not reported
  // twice. Closing sets the id to null, and showing the same announcement again therefore reports
  // it again. A changed onShown also triggers a report, so the host should keep it stable.
  useEffect(() => {
    if (shownId !== null) onShown(shownId);
  }, [shownId, onShown]);

  return (
    <Modal
      accessibilityLabel={title}
      animationType="fade"
      navigationBarTranslucent
      onRequestClose={onClose}
      statusBarTranslucent
      transparent
      visible={isOpen}
    >
      <View style={[styles.backdrop, { paddingTop: top + MARGIN, paddingBottom: bottom + MARGIN }]}>
        {/* In a browser the card takes the first focus, so that no button opens ringed. */}
        <View accessibilityLabel={title} accessibilityViewIsModal role="group" style={styles.card} tabIndex={-1}>
          {/* A row of its own, so that the button stays in reach and never covers the text. */}
          <View style={styles.head}>
            <Icon color={BrandColors.primary} name="campaign" size={26} />
            <IconButton accessibilityLabel="关闭公告" onPress={onClose}>
              <View style={styles.closeGround}>
                <Icon color={BrandColors.textSecondary} name="close" size={20} />
              </View>
            </IconButton>
          </View>
          <ScrollView contentContainerStyle={styles.content} persistentScrollbar style={styles.scroll} tabIndex={0}>
            <Text accessibilityRole="header" style={styles.title}>
              {title}
            </Text>
            <Content state={drawn} />
          </ScrollView>
          <View style={styles.footer}>
            <MainButton label="关闭" onPress={onClose} style={styles.action} tone="plain" />
            {drawn.phase === 'error' && <MainButton label="重试" onPress={onRetry} style={styles.action} />}
          </View>
        </View>
      </View>
    </Modal>
  );
}

/**
 * Card and scroll area may both shrink, so a long text scrolls in the middle while the close
 * buttons above and below remain on screen.
 */
const styles = StyleSheet.create({
  backdrop: { ...SharedStyles.dialogBackdrop, paddingHorizontal: space.lg },
  card: { ...SharedStyles.dialogCard, maxWidth: 420, flexShrink: 1 },
  head: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'space-between',
    paddingTop: space.xs,
    paddingLeft: space.lg,
    paddingRight: space.sm,
  },
  scroll: { flexGrow: 0, flexShrink: 1 },
  // Loading, a failure and a short text all take the same height.
  content: { minHeight: 170, padding: space.lg, paddingTop: 0 },
  title: { ...type.heading, fontSize: 19, lineHeight: 27, color: BrandColors.textPrimary },
  date: { ...type.label, marginTop: space.xs, color: BrandColors.textMuted },
  body: { ...type.body, lineHeight: 24, marginTop: space.md, color: BrandColors.textSecondary },
  notice: { flexGrow: 1, alignItems: 'center', justifyContent: 'center', gap: 12 },
  noticeText: { ...type.body, textAlign: 'center', color: BrandColors.textSecondary },
  closeGround: { padding: 6, borderRadius: radius.pill, backgroundColor: BrandColors.divider },
  footer: {
    flexDirection: 'row',
    gap: 12,
    padding: space.md,
    borderTopWidth: StyleSheet.hairlineWidth,
    borderTopColor: BrandColors.divider,
  },
  action: { flex: 1, minHeight: minTouch, paddingHorizontal: space.sm },
});
