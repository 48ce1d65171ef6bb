/*
 * Follows the keyboard for one mounting of the dialog: each event goes to the tracker first, then
 * perhaps into the state that moves the card.
 */
import { useEffect, useRef, useState } from 'react';
import { Dimensions } from 'react-native';

import { onKeyboardChange } from '@/platform/keyboard';
import { type ReportModalTracker, trackReportModal } from '@/utils/logs/screen';

/** The keyboard's height while the report dialog is mounted. What keyboard and layout do goes into its marker. */
export function useModalKeyboard() {
  const [keyboardInset, setKeyboardInset] = useState(0);
  const tracker = useRef<ReportModalTracker>(null);

  useEffect(() => {
    const opening = trackReportModal(Dimensions.get('window'));
    tracker.current = opening;
    const sizes = Dimensions.addEventListener('change', ({ window }) => opening.noteWindow(window));
    const stopKeyboard = onKeyboardChange((visible, height) => {
      opening.noteKeyboard(height);
      // A keyboard reported as visible with height 0 is noted but leaves the inset alone, so the
      // card does not drop.
      if (!visible || height > 0) setKeyboardInset(height);
    });
    return () => {
      sizes.remove();
      stopKeyboard();
      opening.close();
    };
  }, []);

  // The ref is read at the time of the call; before the effect has run, nothing is noted.
  return { keyboardInset, noteLayout: () => tracker.current?.noteLayout() };
}
