/*
 * Counts keyboard, window and layout events while the report dialog is open, and fires a marker
 * with the counts at creation and on close. The counts belong to one tracker, so each opening
 * needs a new one.
 */
import { systemClock } from '@/utils/common/clock';
import { fireMarker } from '@/utils/fire-marker';

interface WindowSize {
  width: number;
  height: number;
}

const sizeText = ({ width, height }: WindowSize) => `${width}x${height}`;

/**
 * A limit belongs to the higher bucket: 299 gives 1_300, 300 gives 300_500 and 500 gives 500_plus.
 */
function keyboardBucket(height: number): string {
  if (height <= 0) return '0';
  if (height < 300) return '1_300';
  return height < 500 ? '300_500' : '500_plus';
}

function openTimeBucket(ms: number): string {
  if (ms < 1_000) return '0_1000';
  return ms < 5_000 ? '1000_5000' : '5000_plus';
}

/**
 * Tells of one opening of the report dialog, now and at its close. High counts show
 * a phone on which keyboard and layout chase each other.
 */
export function trackReportModal(window: WindowSize, clock = systemClock) {
  const openedAt = clock.now();
  const counts = { keyboard: 0, windowSizes: 0, layouts: 0 };
  let tallestKeyboard = 0;
  let lastSize = sizeText(window);

  function emitModalUiState(phase: 'modal_open' | 'modal_close'): void {
    fireMarker('sprint42-report-modal-ui-state', {
      phase,
      platform: 'android',
      edge_to_edge: true,
      keyboard_wrap_path: 'android_plain_view',
      keyboard_toggle_count: counts.keyboard,
      frame_relayout_count: counts.windowSizes,
      modal_root_on_layout_count: counts.layouts,
      keyboard_max_height_px_bucket: keyboardBucket(tallestKeyboard),
      modal_open_to_close_ms_bucket: phase === 'modal_open' ? 'n/a' : openTimeBucket(clock.now() - openedAt),
    });
  }

  emitModalUiState('modal_open');
  return {
    /** A hidden keyboard has no height. */
    noteKeyboard(height: number): void {
      // Hiding counts as well: a keyboard shown at 320 and then hidden at 0 makes two toggles,
      // while the tallest height stays 320.
      counts.keyboard += 1;
      tallestKeyboard = Math.max(tallestKeyboard, height);
    },
    noteWindow(size: WindowSize): void {
      // Compared with the last size, not the first: from 400x800 to 800x400 and back counts two,
      // and a repeated size counts nothing.
      if (sizeText(size) !== lastSize) counts.windowSizes += 1;
      lastSize = sizeText(size);
    },
    noteLayout: () => void (counts.layouts += 1),
    close: () => emitModalUiState('modal_close'),
  };
}

export type ReportModalTracker = ReturnType<typeof trackReportModal>;
