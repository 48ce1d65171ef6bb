import { type ReactNode, type RefObject, useCallback, useState } from 'react';
import { type TextInput } from 'react-native';

import { useSingleRun } from '@/hooks/useSingleRun';

import { ErrorBox } from './MessageBox';

export type FieldRef = RefObject<TextInput | null>;

/** The one error and the one running action of an account screen; `name` begins its identifiers. */
export function useAccountForm(name: string) {
  const [error, setError] = useState<{ text: string; field: FieldRef | null } | null>(null);
  const [isBusy, run] = useSingleRun();

  const clear = useCallback(() => setError(null), []);
  const show = (text: string, field: FieldRef | null = null) => setError({ text, field });

  /** The error when it is about this field, or about none. */
  function errorAt(field: FieldRef | null = null): ReactNode {
    return error?.field === field && <ErrorBox testID={`${name}.error`} text={error.text} />;
  }

  /** Shows what the member has to mend first, and leads to it. Always false, the answer of a failed check. */
  function demand(text: string, field: FieldRef): false {
    show(text, field);
    field.current?.focus();
    return false;
  }

  /** What a field needs to have its errors beside it, and to drop them once it is edited. */
  function field(ref: FieldRef, setText: (text: string) => void) {
    const onChangeText = (text: string) => {
      clear();
      setText(text);
    };
    return { ref, error: errorAt(ref), onChangeText };
  }

  /** Sends the form when the check allows it. Calls that come meanwhile are dropped. */
  async function submit(check: () => boolean, send: () => Promise<void>, failureText: string): Promise<void> {
    if (isBusy) return;
    clear();
    if (!check()) return;
    await run(async () => {
      try {
        await send();
      } catch {
        // The member learns what to do; the calls themselves have logged what failed.
        show(failureText);
      }
    });
  }

  return { name, isBusy, clear, show, errorAt, demand, field, submit };
}

export type AccountForm = ReturnType<typeof useAccountForm>;
