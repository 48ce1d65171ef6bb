import { type ReactNode, type Ref, useState } from 'react';
import { StyleSheet, Text, TextInput, type TextInputProps, useWindowDimensions, View } from 'react-native';

import { BrandColors, minTouch, radius, space, type } from '@/components/theme';

import { Icon, type IconName } from './Icon';

const TEXT_START = 44;
const PADDING = 12;
/** Room for a short address, with the icon before it. */
const TEXT_WIDTH = 190;

export interface FieldBoxProps extends Omit<TextInputProps, 'style' | 'children'> {
  ref?: Ref<TextInput>;
  label: string;
  icon: IconName;
  /** A control at the end of the box. */
  end?: ReactNode;
  /** While it is not being edited, a text too long for a line is shown whole, in several. */
  wraps?: boolean;
  /** Stands below the box in the place of the hints. */
  error?: ReactNode;
  /** Hints below the box. */
  children?: ReactNode;
}

/** A labelled text field. Its text is taken as it is typed: nothing corrects or capitalises it. */
export function FieldBox({ label, icon, end, wraps, error, children, onFocus, onBlur, ...input }: FieldBoxProps) {
  const [isFocused, setFocused] = useState(false);
  const { fontScale } = useWindowDimensions();
  const isWrong = Boolean(error);
  const room = wraps && {
    flexBasis: TEXT_WIDTH * fontScale,
    minHeight: Math.max(minTouch + 1, type.body.lineHeight * fontScale + 2 * PADDING),
  };
  return (
    <View style={styles.field}>
      <Text aria-hidden style={styles.label}>
        {label}
      </Text>
      <View style={[styles.box, isFocused && styles.focused, isWrong && styles.wrong]}>
        <View style={[styles.text, room]}>
          <View style={styles.icon}>
            <Icon color={isFocused ? BrandColors.primary : BrandColors.textMuted} name={icon} size={20} />
          </View>
          <TextInput
            accessibilityLabel={label}
            autoCapitalize="none"
            autoCorrect={false}
            cursorColor={BrandColors.primary}
            placeholderTextColor={BrandColors.textMuted}
            selectionColor={BrandColors.primaryLight}
            selectionHandleColor={BrandColors.primary}
            // Closing the keyboard on the way to the next field would make the form jump.
            submitBehavior={input.returnKeyType === 'next' && input.onSubmitEditing ? 'submit' : 'blurAndSubmit'}
            {...input}
            onBlur={(event) => {
              setFocused(false);
              onBlur?.(event);
            }}
            onFocus={(event) => {
              setFocused(true);
              onFocus?.(event);
            }}
            style={[styles.input, wraps && styles.below]}
          />
          {/* A field of one line cannot wrap its text, so a plain text covers it. It keeps its room during an edit. */}
          {wraps && input.value !== '' && (
            <View aria-hidden style={[styles.cover, isFocused && styles.unseen]}>
              {/* An address that needs two lines parts best before its host. */}
              <Text style={styles.whole}>{input.value?.replace('@', '\u200b@')}</Text>
            </View>
          )}
        </View>
        {end}
      </View>
      {isWrong ? error : children}
    </View>
  );
}

const styles = StyleSheet.create({
  field: { gap: 6 },
  label: { ...type.label, color: BrandColors.textSecondary },
  box: {
    flexDirection: 'row',
    flexWrap: 'wrap',
    justifyContent: 'flex-end',
    borderRadius: radius.md,
    borderWidth: 1.5,
    borderColor: BrandColors.cardBorder,
    backgroundColor: BrandColors.white,
  },
  focused: { borderColor: BrandColors.selectedBorder },
  wrong: { borderColor: BrandColors.danger },
  // With large letters the control at the end goes below the text instead of squeezing it.
  // A phone never makes the text narrower than its basis, which may be wider than the box.
  text: { flex: 1, minWidth: TEXT_WIDTH, maxWidth: '100%', minHeight: minTouch + 1 },
  // Above the text field, so that a tap on the icon reaches the field.
  icon: { position: 'absolute', left: 14, top: 0, bottom: 0, justifyContent: 'center', pointerEvents: 'none', zIndex: 1 },
  input: {
    ...type.body,
    // A line height of its own would cut Android's text off.
    lineHeight: undefined,
    flex: 1,
    paddingLeft: TEXT_START,
    paddingRight: space.sm,
    paddingVertical: PADDING,
    // The box shows the focus.
    outlineStyle: 'solid',
    outlineWidth: 0,
    color: BrandColors.textPrimary,
  },
  below: StyleSheet.absoluteFill,
  cover: {
    flexGrow: 1,
    marginLeft: TEXT_START,
    marginRight: space.sm,
    marginVertical: 2,
    justifyContent: 'center',
    pointerEvents: 'none',
    backgroundColor: BrandColors.white,
  },
  unseen: { opacity: 0 },
  // Two lines at the usual size of text are no higher than the field.
  whole: { ...type.body, lineHeight: 20, color: BrandColors.textPrimary },
});
