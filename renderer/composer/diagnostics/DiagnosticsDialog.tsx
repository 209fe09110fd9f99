/*
 * Offers to save the diagnostics of a session or to file a bug with them, and says beforehand what
 * they contain. Both buttons come from one table of actions and run through the same function,
 * which closes the dialog on success and shows the action's own error otherwise. While an action
 * runs, the dialog cannot be closed and its buttons are disabled, so two actions never overlap.
 * Filing a bug is offered only when the project has a published issue tracker.
 */
import { TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { useIntl } from '../../shell/i18n.ts';
import { isPublished, projectLinks } from '../../shell/projectLinks.ts';
import { toastService } from '../../shell/toasts/toasts.ts';
import { Button } from '../../shell/ui/Button.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogTitle,
} from '../../shell/ui/Dialog.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { diagnosticsMessages as texts } from './diagnosticsMessages.ts';
import { downloadDiagnostics, openBugReport } from './problemReport.ts';

const contents = [texts.systemInfo, texts.sessionMessages, texts.logFiles, texts.configSettings];

/**
 * The order matters: without a tracker only the first entry is kept, so downloading must stay
 * first. The last entry offered gets the prominent button, which is then the download itself.
 */
const actions = [
  {
    run: downloadDiagnostics,
    label: texts.download,
    busyLabel: texts.downloading,
    failure: { title: texts.diagnosticsErrorTitle, text: texts.diagnosticsErrorMsg },
  },
  {
    run: openBugReport,
    label: texts.fileBug,
    busyLabel: texts.opening,
    failure: { title: texts.systemInfoErrorTitle, text: texts.systemInfoErrorMsg },
  },
] as const;

type Action = (typeof actions)[number];

interface DiagnosticsDialogProps {
  sessionId: string;
  onClose: () => void;
}

export function DiagnosticsDialog({ sessionId, onClose }: DiagnosticsDialogProps) {
  const { formatMessage } = useIntl();
  // Holds the entry of the table itself, not a copy; the buttons compare by identity to find which
  // of them shows the spinner and the busy label.
  const [running, setRunning] = useState<Action>();
  const isBusy = running !== undefined;
  const hasTracker = isPublished(projectLinks.newIssue);
  const offered = hasTracker ? actions : actions.slice(0, 1);

  // Never rejects because of a failed action, so the click handler can ignore the promise.
  async function start(action: Action): Promise<void> {
    setRunning(action);
    try {
      await action.run(sessionId);
      // Reached only when the action went through; after a failure the dialog stays open for
      // another try.
      onClose();
    } catch {
      const { title, text } = action.failure;
      toastService.error({ title: formatMessage(title), msg: formatMessage(text) });
    } finally {
      // Runs after a failure too; otherwise the dialog would stay locked.
      setRunning(undefined);
    }
  }

  return (
    <Dialog open onOpenChange={() => isBusy || onClose()}>
      <DialogContent showCloseButton={false} className="gap-3 text-sm">
        <DialogTitle className="flex items-center gap-2">
          <TriangleAlert aria-hidden className="size-5 text-text-warning" strokeWidth={1.5} />
          {formatMessage(texts.reportProblem)}
        </DialogTitle>
        <DialogDescription>
          {formatMessage(hasTracker ? texts.description : texts.contents)}
        </DialogDescription>
        <ul className="list-disc pl-5 text-text-secondary">
          {contents.map((content) => (
            <li key={content.id}>{formatMessage(content)}</li>
          ))}
        </ul>
        <p>
          <b>{formatMessage(texts.warning)}</b> {formatMessage(texts.sensitiveWarning)}
        </p>
        {hasTracker && <p className="text-text-secondary">{formatMessage(texts.attachHint)}</p>}
        <DialogFooter className="mt-2">
          <Button variant="ghost" disabled={isBusy} onClick={onClose}>
            {formatMessage(texts.cancel)}
          </Button>
          {offered.map((action) => (
            <Button
              key={action.label.id}
              variant={action === offered.at(-1) ? 'default' : 'outline'}
              disabled={isBusy}
              onClick={() => void start(action)}
            >
              {running === action && <Spinner />}
              {formatMessage(running === action ? action.busyLabel : action.label)}
            </Button>
          ))}
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
