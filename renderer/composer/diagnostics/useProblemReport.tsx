import { Bug } from 'lucide-react';
import { useState } from 'react';
import { atFirstUse } from '../../lib/atFirstUse.tsx';
import { PopoverClose } from '../../shell/ui/Popover.tsx';
import { PickItem } from '../PickList.tsx';

const DiagnosticsDialog = atFirstUse(
  async () => (await import('./DiagnosticsDialog.tsx')).DiagnosticsDialog,
);

/** The entry for the "+" menu of a saved chat, and its dialog, which outlives the menu. */
export function useProblemReport(sessionId: string | null) {
  const [isOpen, setOpen] = useState(false);
  if (sessionId === null) return { entry: null, dialog: null };
  return {
    entry: (
      <PopoverClose render={<PickItem />} onClick={() => setOpen(true)}>
        <Bug aria-hidden />
        生成诊断包
      </PopoverClose>
    ),
    dialog: isOpen && <DiagnosticsDialog sessionId={sessionId} onClose={() => setOpen(false)} />,
  };
}
