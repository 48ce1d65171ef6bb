import { useEffect, useRef, useState } from 'react';

import { type AnnouncementInputs, useAnnouncement } from '@/hooks/useAnnouncement';

import { AnnouncementButton } from './AnnouncementButton';
import AnnouncementDialog, { type DialogState } from './AnnouncementDialog';

const CLOSED: DialogState = { phase: 'closed' };

/** The top bar's button, there only while there is an announcement, and the dialog that it opens. */
export default function AnnouncementEntry({ compact, ...inputs }: AnnouncementInputs & { compact: boolean }) {
  const { visible, showBadge, resetCount, open, markSeen, logSkip } = useAnnouncement(inputs);
  const [dialog, setDialog] = useState(CLOSED);
  /** Only the opening that holds this number may still change the dialog. */
  const turn = useRef(0);

  function close(): void {
    turn.current += 1;
    setDialog(CLOSED);
  }

  async function openDialog(): Promise<void> {
    const own = ++turn.current;
    setDialog({ phase: 'loading' });
    const { outcome, announcement } = await open();
    if (own !== turn.current) {
      if (outcome !== 'stale') logSkip('late-after-close');
      return;
    }
    if (announcement) setDialog({ phase: 'show', announcement });
    else setDialog(outcome === 'error' ? { phase: 'error' } : CLOSED);
  }

  // What was opened ends with its account.
  useEffect(() => close, [resetCount]);

  const onOpen = () => void openDialog();
  return (
    <>
      {visible && <AnnouncementButton compact={compact} onPress={onOpen} showBadge={showBadge} />}
      <AnnouncementDialog onClose={close} onRetry={onOpen} onShown={markSeen} state={dialog} />
    </>
  );
}
