import { Trash2 } from 'lucide-react';
import { classes } from '../../shell/classes.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';

interface FormButtonsProps {
  /** The form that is submitted, when the buttons stand outside it. */
  formId?: string;
  busy: boolean;
  deleteLabel: string;
  cancelLabel: string;
  submitLabel: string;
  /** Nothing when there is nothing to remove. */
  onDelete: (() => void) | undefined;
  onCancel: () => void;
}

export function FormButtons(props: FormButtonsProps) {
  const { formId, busy, onDelete, onCancel } = props;
  return (
    <div className="flex flex-wrap justify-end gap-2">
      {onDelete && (
        <Button
          variant="ghost"
          className="mr-auto -ml-2 px-2 text-text-danger hover:text-text-danger"
          disabled={busy}
          onClick={onDelete}
        >
          <Trash2 aria-hidden />
          {props.deleteLabel}
        </Button>
      )}
      <Button variant="outline" onClick={onCancel}>
        {props.cancelLabel}
      </Button>
      <Button type="submit" form={formId} disabled={busy}>
        {busy && <Spinner />}
        {props.submitLabel}
      </Button>
    </div>
  );
}

/** The button that asked is gone, and the focus with it. */
const takeFocus = (button: HTMLButtonElement | null): void => button?.focus();

interface RemovalQuestionProps {
  text: string;
  busy: boolean;
  cancelLabel: string;
  confirmLabel: string;
  onCancel: () => void;
  /** Nothing for a provider that cannot go; the text then says why. */
  onConfirm: (() => void) | undefined;
  className?: string;
}

/** Stands in place of the buttons before a provider is removed. */
export function RemovalQuestion(props: RemovalQuestionProps) {
  const { text, busy, onCancel, onConfirm, className } = props;
  return (
    <div className={classes('grid gap-4', className)}>
      <p
        role="alert"
        className={classes('text-sm', onConfirm ? 'text-text-secondary' : 'text-text-warning')}
      >
        {text}
      </p>
      <div className="flex flex-wrap justify-end gap-2">
        <Button ref={takeFocus} variant="outline" disabled={busy} onClick={onCancel}>
          {props.cancelLabel}
        </Button>
        {onConfirm && (
          <Button variant="destructive" disabled={busy} onClick={onConfirm}>
            {busy && <Spinner />}
            {props.confirmLabel}
          </Button>
        )}
      </div>
    </div>
  );
}
