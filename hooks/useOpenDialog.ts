import { useEffect } from 'react';
import { noteOpenDialog } from '@/utils/screen';

/** While a dialog is open, no page opens by itself below it. */
export function useOpenDialog(isOpen: boolean): void {
  useEffect(() => (isOpen ? noteOpenDialog() : undefined), [isOpen]);
}
