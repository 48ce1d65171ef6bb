import { logApp } from '@/utils/logger';

export type ToastType = 'error' | 'success' | 'warning' | 'info';
export type ToastManager = (message: string, type: ToastType) => void;

const RETRY_MS = 100;

let manager: ToastManager | null = null;

/** Filled while the screen tree shows toasts. */
export function setGlobalToastManager(next: ToastManager | null): void {
  manager = next;
}

/** Shows a short notice at the top of the screen and notes in the log what the member was told. */
export function showToast(message: string, type: ToastType = 'error'): void {
  if (manager) manager(message, type);
  else setTimeout(() => manager?.(message, type), RETRY_MS);
  const level = type === 'error' ? 'error' : type === 'warning' ? 'warn' : 'info';
  logApp(level, `[Toast] ${type}: ${message}`, { toast_type: type, toast_message: message });
}
