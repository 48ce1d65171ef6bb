/*
 * Wraps a field box as a password entry whose end button switches between hidden and readable
 * text. The switch lives in each field, so two of them on one screen turn separately. A press
 * works in two steps: the start of the touch notes whether the input has the focus, and the press
 * flips the state and gives the focus back if it was there.
 */
import { type RefObject, useRef, useState } from 'react';
import { type TextInput, View } from 'react-native';

import { BrandColors } from '@/components/theme';
import { Icon, IconButton } from '@/components/ui';

import { FieldBox, type FieldBoxProps } from './FieldBox';

interface PasswordFieldProps extends Omit<FieldBoxProps, 'icon' | 'end' | 'ref' | 'secureTextEntry'> {
  ref: RefObject<TextInput | null>;
  /** What the button at the end says that it shows. */
  secretName?: string;
}

export function PasswordField({ ref, secretName = '密码', testID, ...field }: PasswordFieldProps) {
  const [isShown, setShown] = useState(false);
  const wasFocused = useRef(false);

  function toggle() {
    setShown(!isShown);
    // A browser gives the focus to whatever is clicked.
    if (wasFocused.current) ref.current?.focus();
  }

  return (
    <FieldBox
      {...field}
      end={
        <View
          onStartShouldSetResponderCapture={() => {
            // Noted in the capture phase, since by `onPress` the focus may already have moved to
            // the button. Returning false leaves the touch to the button.
            wasFocused.current = ref.current?.isFocused() ?? false;
            return false;
          }}
        >
          <IconButton
            accessibilityLabel={`${isShown ? '隐藏' : '显示'}${secretName}`}
            onPress={toggle}
            testID={testID && `${testID}.toggle`}
          >
            <Icon color={BrandColors.textMuted} name={isShown ? 'visibility-off' : 'visibility'} size={21} />
          </IconButton>
        </View>
      }
      icon="lock-outline"
      ref={ref}
      secureTextEntry={!isShown}
      testID={testID}
    />
  );
}
