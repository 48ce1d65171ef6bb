import { secureStore } from '@/platform/secure-store';

const KEY = 'vpn578_login_device_binding';
const BINDINGS = ['sent', 'not_sent_format_mismatch', 'not_sent_unavailable', 'quick_login', 'unknown'] as const;

/** How the last sign-in was tied to this device. Only diagnostics read it, so neither call ever rejects. */
export type LoginDeviceBinding = (typeof BINDINGS)[number];

export function recordLoginDeviceBinding(binding: LoginDeviceBinding): Promise<void> {
  return secureStore.set(KEY, binding).catch(() => undefined);
}

export async function readLoginDeviceBinding(): Promise<LoginDeviceBinding> {
  const stored = await secureStore.get(KEY).catch(() => null);
  return BINDINGS.find((binding) => binding === stored) ?? 'unknown';
}
