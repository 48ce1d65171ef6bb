/*
 * Collects a user name and a password with its confirmation, checks them and asks `useAuth` to
 * upgrade the account. `submit` validates and then starts `send` through the single-run guard,
 * whose busy flag also locks the fields and both ways of leaving. On success the entry is wiped
 * before the owner is told; on failure the form stays open with what was typed and a message above
 * the buttons.
 */
import { useRef, useState } from 'react';
import { ScrollView, StyleSheet, type TextInput, View } from 'react-native';

import { BrandColors, space } from '@/components/theme';
import { FieldBox, MainButton, PasswordField, TextButton } from '@/components/ui';
import { useAuth } from '@/hooks/useAuth';
import { useSingleRun } from '@/hooks/useSingleRun';
import {
  trimUpgradeEntry,
  type UpgradeEntry,
  upgradeEntryError,
  type UpgradeFormProps,
} from '@/utils/dashboard/legacy/view';

import { Notice } from '../Notice';
import { Dialog, DialogHead } from './Dialog';

const TITLE = '建立正式帳號';
/**
 * Shared blank value for the first render and for each wipe, so no password lingers in state after
 * the form closes.
 */
const NO_ENTRY: UpgradeEntry = { username: '', password: '', confirmation: '' };

/** Turns a guest's account into one with a name and a password. */
export function UpgradeForm({ visible, onClose, onSuccess }: UpgradeFormProps) {
  const { upgrade } = useAuth();
  const [entry, setEntry] = useState(NO_ENTRY);
  const [error, setError] = useState<string | null>(null);
  const [isSubmitting, runAlone] = useSingleRun();
  // The whole state pair is handed to the field, so each password is shown or hidden on its own.
  const passwordShowing = useState(false);
  const confirmationShowing = useState(false);
  const passwordInput = useRef<TextInput>(null);
  const confirmationInput = useRef<TextInput>(null);

  // Runs from the button and from the last field's return key. The trimmed copy is both what is
  // checked and what is sent, while the fields keep the text as typed.
  function submit(): void {
    const trimmed = trimUpgradeEntry(entry);
    const fault = upgradeEntryError(trimmed);
    // A null fault also clears the message of an earlier attempt.
    setError(fault);
    if (fault === null) void runAlone(() => send(trimmed));
  }

  // Catches its own failures, which is why `submit` can drop the promise. The callback runs before
  // `onClose` and inside the `try`, so an error thrown by it is shown in the form as well and
  // leaves the form open.
  async function send({ username, password }: UpgradeEntry): Promise<void> {
    try {
      await upgrade(username, password);
      setEntry(NO_ENTRY);
      onSuccess?.();
      onClose();
    } catch (failure) {
      setError(failure instanceof Error ? failure.message : '建立帳號失敗，請稍後再試');
    }
  }

  // Used by cancel and by the system's back request. It does nothing during a request, so the form
  // is still there to show the outcome.
  function close(): void {
    if (isSubmitting) return;
    setEntry(NO_ENTRY);
    setError(null);
    onClose();
  }

  // Props common to the three inputs, tied to one key of the entry.
  const field = (name: keyof UpgradeEntry) => ({
    value: entry[name],
    editable: !isSubmitting,
    onChangeText(text: string) {
      // Builds on the latest entry and not on the rendered one, so quick changes in two fields do
      // not overwrite each other.
      setEntry((before) => ({ ...before, [name]: text }));
      setError(null);
    },
  });

  // The error sits in the footer so that it stays in sight however far the fields are scrolled.
  const footer = (
    <>
      {error && (
        <View style={styles.error}>
          <Notice icon="error-outline" text={error} tone="error" />
        </View>
      )}
      <MainButton busy={isSubmitting} label="建立帳號" onPress={submit} />
      <TextButton color={BrandColors.textSecondary} disabled={isSubmitting} label="取消" onPress={close} />
    </>
  );
  return (
    <Dialog accessibilityRole="alert" footer={footer} label={TITLE} onBack={close} visible={visible}>
      <ScrollView keyboardShouldPersistTaps="handled" style={styles.scroll}>
        <DialogHead glyph="🔑" line="升級後可跨裝置登入，保留使用記錄" title={TITLE} />
        <View style={styles.fields}>
          <FieldBox
            {...field('username')}
            icon="person-outline"
            label="帳號"
            onSubmitEditing={() => passwordInput.current?.focus()}
            placeholder="英文字母、數字或底線，3-32 字元"
            returnKeyType="next"
          />
          <PasswordField
            {...field('password')}
            label="密碼"
            onSubmitEditing={() => confirmationInput.current?.focus()}
            placeholder="至少 6 個字元"
            ref={passwordInput}
            returnKeyType="next"
            secretName="密碼"
            showing={passwordShowing}
          />
          <PasswordField
            {...field('confirmation')}
            label="確認密碼"
            onSubmitEditing={submit}
            placeholder="再次輸入密碼"
            ref={confirmationInput}
            returnKeyType="done"
            secretName="確認密碼"
            showing={confirmationShowing}
          />
        </View>
      </ScrollView>
    </Dialog>
  );
}

const styles = StyleSheet.create({
  scroll: { flexGrow: 0 },
  fields: { gap: 10, padding: space.md },
  error: { marginBottom: space.sm },
});
