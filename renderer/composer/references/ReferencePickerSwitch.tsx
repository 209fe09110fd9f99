import { atFirstUse } from '../../lib/atFirstUse.tsx';
import { GroupFilesPicker } from './GroupFilesPicker.tsx';
import { ScreenshotCapture } from './ScreenshotCapture.tsx';

const KnowledgeLibraryDialog = atFirstUse(
  async () => (await import('./KnowledgeLibraryDialog.tsx')).KnowledgeLibraryDialog,
);

interface ReferencePickerSwitchProps {
  mode: 'screenshot' | 'group' | 'library';
  onClose: () => void;
  /** Gets a text for the draft. */
  onInsert: (text: string) => void;
  /** Gets files for the next message. */
  onFiles: (files: File[]) => void;
  workingDir: string;
  /** A digital employee reads the files itself. */
  employee?: boolean;
}

/** What a message can refer to besides the files that the user picks on the computer. */
export function ReferencePickerSwitch({ mode, workingDir, ...rest }: ReferencePickerSwitchProps) {
  if (mode === 'library') return <KnowledgeLibraryDialog {...rest} />;
  const { onClose, onFiles } = rest;
  if (mode === 'screenshot') return <ScreenshotCapture onFiles={onFiles} onClose={onClose} />;
  return (
    <GroupFilesPicker
      key={workingDir}
      workingDir={workingDir}
      onClose={onClose}
      onFiles={onFiles}
    />
  );
}
