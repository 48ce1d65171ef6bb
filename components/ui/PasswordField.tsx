import { type RefObject, useRef, useState } from 'react';
import { StyleSheet, type TextInput, View } from 'react-native';

import { BrandColors } from '@/components/theme';

import { FieldBox, type FieldBoxProps } from './FieldBox';
import { Icon } from './Icon';
import { IconButton } from './IconButton';

interface PasswordFieldProps extends Omit<FieldBoxProps, 'icon' | 'end' | 'ref' | 'secureTextEntry'> {
  ref: RefObject<TextInput | null>;
  /** What the button at the end says that it shows. */
  secretName?: string;
  /** Whether the text is shown, for an owner that keeps this longer than the field lives. */
  showing?: readonly [isShown: boolean, setShown: (isShown: boolean) => void];
}

export function PasswordField({ ref, secretName = '密码', showing, testID, ...field }: PasswordFieldProps) {
  const ownShowing = useState(false);
  const [isShown, setShown] = showing ?? ownShowing;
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
            wasFocused.current = ref.current?.isFocused() ?? false;
            return false;
          }}
          style={styles.eye}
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

const styles = StyleSheet.create({
  // Large letters make the field higher than the button.
  eye: { alignSelf: 'center' },
});
