import { Dialog, DialogContent, DialogTitle } from '../../shell/ui/Dialog.tsx';

/** What fills the form at first: nothing, a conversation or a template. */
export type TaskOrigin = 'blank' | 'session' | 'template';

interface NewScheduledTaskDialogProps {
  origin: TaskOrigin;
  onClose: () => void;
  /** Called once, after the agent has taken the task; the caller closes the dialog. */
  onCreated: () => void;
}

export function NewScheduledTaskDialog({ onClose }: NewScheduledTaskDialogProps) {
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent>
        <DialogTitle>新建定时任务</DialogTitle>
        <p>这个表单还没有做好。请先用「高级导入」创建任务。</p>
      </DialogContent>
    </Dialog>
  );
}
