/*
 * Keeps the list of visible notices and draws it in a layer above the children. New ones arrive
 * through the context or the global manager, both of which use the same showToast. Each item
 * decides when it is done and calls remove, which takes it off the list.
 */
import { createContext, use, useCallback, useEffect, useMemo, useState, type ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';

import { space } from '@/components/theme';
import { useInsets } from '@/components/ui';
import { setGlobalToastManager, type ToastManager, type ToastType } from '@/utils/notices/toast';

import { ToastItem, type ToastRecord } from './ToastItem';

interface ToastContextValue {
  showToast: ToastManager;
}

const ToastContext = createContext<ToastContextValue | null>(null);

export function useToast(): ToastContextValue {
  const value = use(ToastContext);
  if (!value) throw new Error('useToast must be used within ToastProvider');
  return value;
}

/** Shows the notices that any code sends, the newest at the bottom, above its children. */
export function ToastProvider({ children }: { children: ReactNode }) {
  const [toasts, setToasts] = useState<readonly ToastRecord[]>([]);
  const insets = useInsets();

  // The updater form appends to the latest list, so several calls in one tick all count and the
  // callback needs no dependencies. A notice without a type is an error.
  const showToast = useCallback((message: string, type: ToastType = 'error') => {
    // The message cannot identify a notice, since the same text may be on screen twice.
    const id = Math.random().toString(36).slice(2);
    setToasts((shown) => [...shown, { id, message, type }]);
  }, []);
  // The identity must stay stable: each item's effect depends on it, and a new function per render
  // would restart the lifetime of all visible notices. An id already gone changes nothing.
  const remove = useCallback((id: string) => setToasts((shown) => shown.filter((toast) => toast.id !== id)), []);
  const context = useMemo(() => ({ showToast }), [showToast]);

  useEffect(() => {
    setGlobalToastManager(showToast);
    // Unregisters on unmount, so global calls do not reach a provider that is gone.
    return () => setGlobalToastManager(null);
  }, [showToast]);

  // The layer takes no touches itself, so the screen stays usable between and beside the notices.
  // It starts 10 points below the top inset.
  return (
    <ToastContext value={context}>
      {children}
      <View pointerEvents="box-none" style={[styles.layer, { top: insets.top + 10 }]}>
        {toasts.map((toast) => (
          <ToastItem key={toast.id} onRemove={remove} toast={toast} />
        ))}
      </View>
    </ToastContext>
  );
}

const styles = StyleSheet.create({
  layer: {
    position: 'absolute',
    left: space.md,
    right: space.md,
    zIndex: 50,
    gap: space.sm,
  },
});
