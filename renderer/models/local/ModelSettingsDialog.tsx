/*
 * Shows the settings form of one model in a dialog; the model id is also the form's key, so
 * another id mounts a fresh form without the old drafts.
 */
import { DialogFrame } from '../../shell/ui/DialogFrame.tsx';
import { ModelSettingsPanel } from './ModelSettingsPanel.tsx';

interface ModelSettingsDialogProps {
  title: string;
  description?: string;
  modelId: string;
  onClose: () => void;
}

export function ModelSettingsDialog({
  title,
  description,
  modelId,
  onClose,
}: ModelSettingsDialogProps) {
  return (
    <DialogFrame title={title} description={description} className="sm:max-w-xl" onClose={onClose}>
      <ModelSettingsPanel key={modelId} modelId={modelId} />
    </DialogFrame>
  );
}
