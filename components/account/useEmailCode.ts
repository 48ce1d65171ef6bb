import { useCallback, useRef, useState } from 'react';
import { type TextInput } from 'react-native';

import { useResendCooldown } from '@/hooks/useResendCooldown';
import { useSingleRun } from '@/hooks/useSingleRun';
import { isFieldFocused } from '@/platform/typing';
import {
  CODE_LENGTH,
  EMAIL_INVALID_MESSAGE,
  EMPTY_CODE,
  findFullwidth,
  FULLWIDTH_EMAIL_MARKER,
  isEmailAddress,
} from '@/utils/account/form';
import { logApp } from '@/utils/logger';
import { mayHaveReachedServer, type MemberApiResult } from '@/utils/member-api';

import { type AccountForm } from './useAccountForm';

/** The keyboard opens on a field only once it is on the screen. */
const FOCUS_DELAY_MS = 50;

interface EmailCodeOptions {
  form: AccountForm;
  /** Each flow has a wait of its own between two codes. */
  flow: string;
  initialEmail?: string;
  /** Asks the service to mail a code. */
  request: (email: string) => Promise<MemberApiResult>;
  /** What to tell the member of the answer, and whether a code may be on its way. */
  judge: (result: MemberApiResult) => { message: string | null; isSent: boolean };
  /** Typed digits go when another code is sent, and the cells close when the address is edited. */
  dropsOldCode?: boolean;
}

/** An e-mail address, and the code that proves it. */
export function useEmailCode({ form, flow, initialEmail = '', request, judge, dropsOldCode }: EmailCodeOptions) {
  const [email, setEmail] = useState(initialEmail);
  const [hasFullwidthHint, setFullwidthHint] = useState(false);
  const [isSending, run] = useSingleRun();
  /** Where the last code went; null while none was sent. */
  const [sent, setSent] = useState<{ to: string; isCertain: boolean } | null>(null);
  const [cells, setCells] = useState(EMPTY_CODE);
  const cooldown = useResendCooldown(flow);
  const emailField = useRef<TextInput>(null);
  const firstCell = useRef<TextInput>(null);
  const furtherCells = useRef<(TextInput | null)[]>([]);
  const edits = useRef(0);

  const clearCode = useCallback(() => setCells(EMPTY_CODE), []);
  const focusCell = (at: number) => (at === 0 ? firstCell.current : furtherCells.current[at])?.focus();

  function blockFullwidthEmail(text: string, via: 'change' | 'send-code' | 'submit'): boolean {
    const { hit, kinds } = findFullwidth(text);
    if (!hit) return false;
    setFullwidthHint(true);
    logApp('info', `${FULLWIDTH_EMAIL_MARKER} via=${via} kinds=${kinds.join(',')}`);
    return true;
  }

  function handleEmailChange(text: string): void {
    if (blockFullwidthEmail(text, 'change')) return;
    edits.current += 1;
    setFullwidthHint(false);
    setEmail(text);
    if (!dropsOldCode) return;
    setSent(null);
    clearCode();
  }

  function checkEmail(via: 'send-code' | 'submit'): boolean {
    if (blockFullwidthEmail(email, via)) return false;
    return isEmailAddress(email) || form.demand(EMAIL_INVALID_MESSAGE, emailField);
  }

  /** Whether the address and the code are ready to be sent. */
  function check(): boolean {
    if (!checkEmail('submit')) return false;
    if (!sent) return form.demand('请先获取验证码', emailField);
    const missing = cells.indexOf('');
    if (missing === -1) return true;
    form.show(`请输入 ${CODE_LENGTH} 位验证码`, firstCell);
    focusCell(missing);
    return false;
  }

  /** The reply may be slow. Who types his password by then would go on in the code, for all to read. */
  const focusCodeUnlessBusy = () =>
    (!isFieldFocused() || emailField.current?.isFocused()) && firstCell.current?.focus();

  function openOtpArea(isCertain: boolean): void {
    setSent({ to: email.trim(), isCertain });
    if (dropsOldCode) clearCode();
    setTimeout(focusCodeUnlessBusy, FOCUS_DELAY_MS);
  }

  function settle(result: MemberApiResult, editsBefore: number): void {
    // A refusal starts the wait as well. Only a request that never left the device may be repeated at once.
    if (mayHaveReachedServer(result)) cooldown.markSent();
    const { message, isSent } = judge(result);
    if (message) form.show(message, emailField);
    const isForOldAddress = dropsOldCode && edits.current !== editsBefore;
    // Android may have ended the app while its user read his mail. He is refused another code, and has the first.
    const hasOlderCode = !sent && result.httpStatus === 429;
    if ((isSent || hasOlderCode) && !isForOldAddress) openOtpArea(result.ok);
  }

  async function handleGetCode(): Promise<void> {
    if (isSending || !cooldown.canSend) return;
    form.clear();
    if (!checkEmail('send-code')) return;
    const editsBefore = edits.current;
    await run(async () => settle(await request(email), editsBefore));
  }

  return {
    email,
    handleEmailChange,
    emailField,
    hasFullwidthHint,
    handleGetCode,
    isSending,
    cooldown,
    sent,
    cells,
    setCells,
    clearCode,
    firstCell,
    furtherCells,
    focusCell,
    check,
  };
}

export type EmailCode = ReturnType<typeof useEmailCode>;
