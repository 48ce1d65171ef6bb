import { router } from 'expo-router';
import { StyleSheet, View } from 'react-native';

import { TextButton } from '@/components/ui';

import { useReveal } from './FormScroll';

interface SignInLinkProps {
  /** Begins the identifier. */
  name: string;
  /** Whom the sign-in shall be for. */
  username?: string;
}

/** The way on for a member whose account or new password may be there already. It stands below the error that says so. */
export function SignInLink({ name, username = '' }: SignInLinkProps) {
  return (
    <View ref={useReveal(username)}>
      <TextButton
        label="前往登录"
        labelStyle={styles.link}
        onPress={() => router.dismissTo({ pathname: '/(auth)/login', params: { notice: 'try-sign-in', username } })}
        testID={`${name}.toLogin`}
      />
    </View>
  );
}

const styles = StyleSheet.create({
  link: { textDecorationLine: 'underline' },
});
