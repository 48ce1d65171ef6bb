/*
 * Collects ticked problem tags and an optional text, and hands both to the owner through
 * `onSubmit`; it sends nothing itself. Text and tags live in the inner component, so they last
 * exactly as long as one opening. The owner's `submitting` flows back in and locks the controls
 * until the owner hides the dialog. The keyboard's height comes from `useModalKeyboard` and feeds
 * the padding, the card's greatest height and the effect that scrolls the text field into view.
 */
import { Fragment, useEffect, useRef, useState } from 'react';
import { Modal, ScrollView, StyleSheet, Text, TextInput, useWindowDimensions, View } from 'react-native';

import { BrandColors, radius, SharedStyles, space, type } from '@/components/theme';
import { CheckboxRow, MainButton, useInsets } from '@/components/ui';
import { ALL_NORMAL_TAG_KEY, FEEDBACK_TAG_OPTIONS, FEEDBACK_TEXT_LENGTH, toggleFeedbackTag } from '@/utils/logs/report';

import { useModalKeyboard } from './useModalKeyboard';

const TITLE = '上報問題給後台';
const FIELD_LABEL = '補充描述（選填）';
/** The keyboard's own way up. */
const SCROLL_DELAY_MS = 250;
/**
 * Floor for the card, so that a tall keyboard in a short window still leaves something to scroll.
 */
const LEAST_CARD_HEIGHT = 220;

interface DialogProps {
  /**
   * While true, the checkboxes, the text field, the cancel button and the system's back request do
   * nothing, and the upload button is busy.
   */
  submitting: boolean;
  /** Gets the text as it was typed, and the tags in the order in which they were ticked. */
  onSubmit: (text: string, tags: readonly string[]) => unknown;
  /**
   * Reached from the cancel button and from the back request. The dialog does not close itself:
   * the owner has to turn `visible` off.
   */
  onCancel: () => void;
}

/** Asks what went wrong before a report is sent. Each opening mounts the dialog anew, so it starts empty. */
export function ReportFeedbackModal({ visible, ...dialog }: DialogProps & { visible: boolean }) {
  // Unmounting, rather than hiding the modal, also runs the cleanup in `useModalKeyboard`, which
  // ends the record of this opening.
  return visible ? <Dialog {...dialog} /> : null;
}

function Dialog({ submitting, onSubmit, onCancel }: DialogProps) {
  const [text, setText] = useState('');
  // Keys of the options, not their labels. The array is replaced on a toggle, and
  // `toggleFeedbackTag` alone decides what a tick does to the others.
  const [tags, setTags] = useState<readonly string[]>([]);
  const [isTyping, setTyping] = useState(false);
  const scroll = useRef<ScrollView>(null);
  const { keyboardInset, noteLayout } = useModalKeyboard();
  const { height } = useWindowDimensions();
  const insets = useInsets();

  // Again when the keyboard has come: on a slow phone it shortens the card only after the first scroll.
  useEffect(() => {
    // The text field is the last thing in the scroll view, so its end is the place to go. A change
    // of focus or inset cancels the waiting timer: with focus at 0 ms and the keyboard reported at
    // 100 ms, the only scroll starts at 350 ms.
    if (!isTyping) return;
    const timer = setTimeout(() => scroll.current?.scrollToEnd({ animated: true }), SCROLL_DELAY_MS);
    return () => clearTimeout(timer);
  }, [isTyping, keyboardInset]);

  // The larger of spacing and safe area counts, not their sum, while the keyboard is added on top.
  // With a bottom inset of 34 and a keyboard of 280 the bottom padding is 314, and the card is
  // centred in what is left.
  const margins = {
    paddingTop: Math.max(space.lg, insets.top),
    paddingBottom: Math.max(space.lg, insets.bottom) + keyboardInset,
  };
  // Without a keyboard this is false, which a style list ignores, so the card keeps its 100%. In a
  // window of 640 a keyboard of 280 gives 640 - 280 - 96 = 264; one of 340 gives 204, and the
  // floor of 220 wins.
  const aboveKeyboard = keyboardInset > 0 && { maxHeight: Math.max(LEAST_CARD_HEIGHT, height - keyboardInset - 96) };

  // Buttons and hint stand outside the scroll view, so they stay in reach however long the list
  // is. Taps are "handled" so that a checkbox reacts at once while the keyboard is up, instead of
  // the first tap only closing it. The hint stays mounted while empty, so that its live region has
  // a change to announce.
  return (
    <Modal
      accessibilityLabel={TITLE}
      animationType="fade"
      navigationBarTranslucent
      onRequestClose={() => submitting || onCancel()}
      statusBarTranslucent
      transparent
    >
      <View accessibilityViewIsModal style={[styles.backdrop, margins]}>
        <View
          accessibilityLabel={TITLE}
          accessibilityRole="alert"
          onLayout={noteLayout}
          style={[styles.card, aboveKeyboard]}
          tabIndex={-1}
          testID="reportFeedback.card"
        >
          <ScrollView
            bounces={false}
            contentContainerStyle={styles.body}
            keyboardShouldPersistTaps="handled"
            overScrollMode="never"
            persistentScrollbar
            ref={scroll}
            style={styles.scroll}
          >
            <Text aria-hidden style={styles.icon}>
              📝
            </Text>
            <Text style={styles.title}>{TITLE}</Text>
            <Text style={styles.subtitle}>勾選你遇到的問題（可複選），或在下方補充描述，幫我們更快定位</Text>
            {FEEDBACK_TAG_OPTIONS.map(({ key, label }) => (
              <Fragment key={key}>
                <CheckboxRow
                  checked={tags.includes(key)}
                  disabled={submitting}
                  label={label}
                  onToggle={() => setTags((selected) => toggleFeedbackTag(selected, key))}
                  style={styles.tag}
                />
                {key === ALL_NORMAL_TAG_KEY && <View style={styles.divider} />}
              </Fragment>
            ))}
            <Text aria-hidden style={styles.fieldLabel}>
              {FIELD_LABEL}
            </Text>
            <TextInput
              accessibilityLabel={FIELD_LABEL}
              cursorColor={BrandColors.primary}
              editable={!submitting}
              maxLength={FEEDBACK_TEXT_LENGTH}
              multiline
              onBlur={() => setTyping(false)}
              onChangeText={setText}
              onFocus={() => setTyping(true)}
              placeholder="油管看不了影片，連上了網頁打不開"
              placeholderTextColor={BrandColors.textMuted}
              selectionColor={BrandColors.primaryLight}
              style={[styles.field, isTyping && styles.typing]}
              value={text}
            />
          </ScrollView>

          <View style={styles.buttons}>
            <MainButton disabled={submitting} label="取消" onPress={onCancel} style={styles.button} tone="plain" />
            <MainButton busy={submitting} label="上傳" onPress={() => onSubmit(text, tags)} style={styles.button} />
          </View>
          <Text accessibilityLiveRegion="polite" style={styles.hint}>
            {submitting && '正在收集診斷資料，約需數秒…'}
          </Text>
        </View>
      </View>
    </Modal>
  );
}

/**
 * Own values follow the spread shared ones and so replace them. The scroll view may shrink but not
 * grow: a short list leaves the card small, a long one gives way to the buttons.
 */
const styles = StyleSheet.create({
  backdrop: { ...SharedStyles.dialogBackdrop, paddingHorizontal: space.lg },
  card: { ...SharedStyles.dialogCard, maxHeight: '100%' },
  scroll: { flexGrow: 0, flexShrink: 1, borderBottomWidth: 1, borderBottomColor: BrandColors.divider },
  body: { padding: space.md, paddingBottom: 12 },
  icon: { fontSize: 28, lineHeight: 36, textAlign: 'center' },
  title: { ...type.heading, textAlign: 'center', color: BrandColors.textPrimary },
  subtitle: { ...type.label, marginVertical: space.xs, textAlign: 'center', color: BrandColors.textMuted },
  tag: { minHeight: 44 },
  divider: { height: 1, backgroundColor: BrandColors.divider },
  fieldLabel: { ...type.label, marginTop: space.sm, marginBottom: 6, color: BrandColors.textSecondary },
  field: {
    minHeight: 72,
    // It must fit above the keyboard; a longer text scrolls inside it.
    maxHeight: 104,
    padding: 10,
    fontSize: 14,
    textAlignVertical: 'top',
    borderRadius: radius.md,
    borderWidth: 1.5,
    borderColor: BrandColors.cardBorder,
    color: BrandColors.textPrimary,
    outlineStyle: 'solid',
    outlineWidth: 0,
  },
  typing: { borderColor: BrandColors.selectedBorder },
  buttons: { flexDirection: 'row', gap: 12, paddingHorizontal: space.md, paddingTop: 12 },
  button: { flex: 1, minHeight: 48, paddingHorizontal: space.sm },
  // Its room is kept, so that the buttons stay where they were tapped.
  hint: { ...type.caption, minHeight: 25, paddingVertical: space.xs, textAlign: 'center', color: BrandColors.textMuted },
});
