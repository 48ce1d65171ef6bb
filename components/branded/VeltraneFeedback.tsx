/*
 * Draws the feedback form: the issue type, a text field with a counter, the diagnostics card and
 * the submit button. The choice and the text live with the caller, so a change goes out through a
 * callback and comes back as a prop. Kept here are just the focus of the field and its position,
 * which work together to scroll the field into view when the keyboard takes room away.
 */
import { useRef, useState } from 'react';
import { type ScrollView, StyleSheet, Text, TextInput, View } from 'react-native';

import { column, radius, space, steadyDigits, theme, type } from '@/components/theme';
import { Header, MainButton, Screen, ScreenBody } from '@/components/ui';
import { useHardwareBack } from '@/hooks/useHardwareBack';
import type { VeltraneFeedbackProps } from '@/utils/dashboard';
import { FEEDBACK_TEXT_LENGTH } from '@/utils/logs/report';

import { DiagnosticsCard } from './feedback/DiagnosticsCard';
import { IssueTypes } from './feedback/IssueTypes';

/** Where a member describes what went wrong. What he has chosen and typed is kept by the caller. */
export default function VeltraneFeedback(props: VeltraneFeedbackProps) {
  // While submitting is true, the issue types are disabled, the field cannot be edited and the
  // button is busy, so what is shown stays what is being sent. The same maxLen limits the field
  // and appears in the counter, so the two cannot disagree.
  const { text, maxLen = FEEDBACK_TEXT_LENGTH, submitting = false } = props;
  useHardwareBack(props.onBack);
  const palette = theme();
  // True while the field has the focus. It colours the frame and decides whether a change of
  // layout may scroll the page.
  const [isTyping, setTyping] = useState(false);
  const body = useRef<ScrollView>(null);
  // A ref, since a new position needs no redraw. The value is relative to the parent of the
  // section, so it fits as a scroll offset as long as the section stays a direct child of the
  // scrolled content.
  const descriptionTop = useRef(0);
  const label = [type.strong, { color: palette.textPrimary }];

  /** The keyboard leaves a small phone room for little more than the field. */
  function keepFieldInSight(): void {
    // Called when the layout of the scrolled body changes, as when the keyboard shrinks it.
    // Scrolling then, and not on focus, means that the smaller height is already in place. Without
    // focus nothing moves, so a rotation does not make the page jump.
    if (isTyping) body.current?.scrollTo({ y: descriptionTop.current });
  }

  // The foot stands outside the scrolled body, so the submit button stays in view however far the
  // form is scrolled.
  return (
    <Screen avoidKeyboard>
      <Header
        backIcon={
          <Text allowFontScaling={false} style={[styles.back, { color: palette.textPrimary }]}>
            ‹
          </Text>
        }
        onBack={props.onBack}
        title="问题反馈"
      />
      <ScreenBody contentContainerStyle={styles.content} onLayout={keepFieldInSight} ref={body}>
        <View style={styles.section}>
          <Text accessibilityRole="header" style={label}>
            问题类型
          </Text>
          <IssueTypes chosen={props.type} disabled={submitting} onChoose={props.onChangeType} />
        </View>
        <View onLayout={({ nativeEvent }) => (descriptionTop.current = nativeEvent.layout.y)} style={styles.section}>
          <Text accessibilityRole="header" style={label}>
            问题描述
          </Text>
          <View
            style={[
              styles.frame,
              { backgroundColor: palette.card, borderColor: isTyping ? palette.selectedBorder : palette.cardBorder },
            ]}
          >
            <TextInput
              accessibilityLabel="问题描述"
              cursorColor={palette.primary}
              editable={!submitting}
              maxLength={maxLen}
              multiline
              onBlur={() => setTyping(false)}
              onChangeText={props.onChangeText}
              onFocus={() => setTyping(true)}
              placeholder={'请简单描述你遇到的状况，\n例如：无法连接、速度很慢、序号无法兑换...'}
              placeholderTextColor={palette.textMuted}
              selectionColor={palette.primaryLight}
              style={[styles.field, { color: palette.textPrimary }]}
              value={text}
            />
            <Text style={[type.caption, steadyDigits, styles.counter, { color: palette.textMuted }]}>
              {`${text.length}/${maxLen}`}
            </Text>
          </View>
        </View>
        <DiagnosticsCard {...props.diagnostics} />
      </ScreenBody>
      <View style={styles.foot}>
        <MainButton busy={submitting} label="提交反馈" onPress={props.onSubmit} />
      </View>
    </Screen>
  );
}

/**
 * With 12 of padding above and lines of 21, the field shows four full lines at its least height
 * (100 / 21) and five at its greatest (120 / 21). It has no padding below because the counter
 * brings its own, and no outline because the frame's border shows the focus.
 */
const styles = StyleSheet.create({
  back: { fontSize: 38, lineHeight: 40, paddingBottom: 4 },
  content: { gap: space.md, paddingBottom: space.md },
  section: { gap: space.sm },
  frame: { borderRadius: radius.lg, borderWidth: 1.5 },
  field: {
    minHeight: 112,
    // It must fit above the keyboard; a longer text scrolls inside it.
    maxHeight: 132,
    padding: 12,
    paddingBottom: 0,
    fontSize: 14,
    lineHeight: 21,
    textAlignVertical: 'top',
    outlineStyle: 'solid',
    outlineWidth: 0,
  },
  counter: { paddingHorizontal: 12, paddingVertical: 6, textAlign: 'right' },
  foot: { ...column, paddingHorizontal: space.md, paddingTop: space.sm, paddingBottom: 12 },
});
