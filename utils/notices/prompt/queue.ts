import { afterInteractions } from '@/platform/interactions';
import { dismissKeyboard, onKeyboardChange } from '@/platform/keyboard';
import {
  promptMatchesSource,
  resolveDismissedPrompt,
  type AppPromptRequest,
  type AppPromptResult,
  type PendingPrompt,
} from './request';

const ENTRY_DELAY_MS = 80;
const LONGEST_KEYBOARD_HOLD_MS = 1200;

/** Prompts of one stage before the screen, each with the cancel of what moves it on. */
type Stage = Map<PendingPrompt, (() => void) | null>;

interface PromptView {
  /** The prompt on screen. Once it has closed it stays here, so that it can fade out with its text. */
  prompt: PendingPrompt | null;
  open: boolean;
  ticked: boolean;
}

/**
 * Shows one prompt at a time, in the order of arrival. A new one first waits until the
 * screen has come to rest and the soft keyboard is out of its way.
 */
export class PromptQueue {
  private view: PromptView = { prompt: null, open: false, ticked: false };
  private readonly listeners = new Set<() => void>();

  private readonly waiting: Stage = new Map();
  private readonly held: Stage = new Map();
  private readonly entering: Stage = new Map();
  private queue: readonly PendingPrompt[] = [];

  private keyboardVisible = false;
  private holdTimer: ReturnType<typeof setTimeout> | null = null;

  readonly getView = (): PromptView => this.view;

  readonly subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  };

  /** Follows the keyboard. The returned stop answers every open prompt with "dismiss". */
  start(): () => void {
    const unsubscribe = onKeyboardChange((visible) => {
      this.keyboardVisible = visible;
      if (!visible) this.releaseHeld();
    });
    return () => {
      unsubscribe();
      this.withdraw();
    };
  }

  readonly ask = (request: AppPromptRequest): Promise<AppPromptResult> =>
    new Promise((settle) => this.take({ request, settle }));

  readonly take = (prompt: PendingPrompt): void => {
    dismissKeyboard();
    const cancel = afterInteractions(() => {
      this.waiting.delete(prompt);
      if (this.keyboardVisible) this.hold(prompt);
      else this.enter(prompt);
    });
    this.waiting.set(prompt, cancel);
  };

  readonly withdraw = (source?: string): void => {
    for (const stage of [this.waiting, this.held, this.entering]) {
      for (const [prompt, cancel] of stage) {
        if (!promptMatchesSource(prompt, source)) continue;
        cancel?.();
        stage.delete(prompt);
        resolveDismissedPrompt(prompt);
      }
    }
    if (this.held.size === 0) this.stopHoldTimer();
    this.queue.filter((prompt) => promptMatchesSource(prompt, source)).forEach(resolveDismissedPrompt);
    this.show(this.queue.filter((prompt) => !promptMatchesSource(prompt, source)));
  };

  /** Settles the prompt on screen; a press that comes after it has closed does nothing. */
  answer(prompt: PendingPrompt, actionKey: string): void {
    if (prompt !== this.queue[0]) return;
    prompt.settle({ actionKey, checkboxChecked: prompt.request.checkbox !== undefined && this.view.ticked });
    this.show(this.queue.slice(1));
  }

  toggleCheckbox(): void {
    this.publish({ ...this.view, ticked: !this.view.ticked });
  }

  private hold(prompt: PendingPrompt): void {
    this.held.set(prompt, null);
    this.holdTimer ??= setTimeout(() => {
      this.keyboardVisible = false;
      this.releaseHeld();
    }, LONGEST_KEYBOARD_HOLD_MS);
  }

  private releaseHeld(): void {
    this.stopHoldTimer();
    const prompts = [...this.held.keys()];
    this.held.clear();
    prompts.forEach((prompt) => this.enter(prompt));
  }

  private stopHoldTimer(): void {
    if (this.holdTimer !== null) clearTimeout(this.holdTimer);
    this.holdTimer = null;
  }

  private enter(prompt: PendingPrompt): void {
    const timer = setTimeout(() => {
      this.entering.delete(prompt);
      this.show([...this.queue, prompt]);
    }, ENTRY_DELAY_MS);
    this.entering.set(prompt, () => clearTimeout(timer));
  }

  private show(queue: readonly PendingPrompt[]): void {
    const before = this.queue[0];
    const head = queue[0];
    this.queue = queue;
    if (head === before) return;
    if (!head) {
      this.publish({ ...this.view, open: false });
      return;
    }
    dismissKeyboard();
    this.publish({ prompt: head, open: true, ticked: head.request.checkbox?.initialValue ?? false });
  }

  private publish(view: PromptView): void {
    this.view = view;
    this.listeners.forEach((listener) => listener());
  }
}
