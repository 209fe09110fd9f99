import { DialogFrame } from '../../shell/ui/DialogFrame.tsx';
import { ModelSettingsPanel } from './ModelSettingsPanel.tsx';

interface ModelSettingsDialogProps {
  title: string;
  modelId: string;
  onClose: () => void;
}

export function ModelSettingsDialog({ title, modelId, onClose }: ModelSettingsDialogProps) {
  return (
    <DialogFrame title={title} description={modelId} className="sm:max-w-xl" onClose={onClose}>
      <ModelSettingsPanel key={modelId} modelId={modelId} />
    </DialogFrame>
  );
}
