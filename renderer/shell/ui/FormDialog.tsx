import { type ReactNode, useId } from 'react';
import { Button } from './Button.tsx';
import { DialogFooter } from './Dialog.tsx';
import { DialogFrame } from './DialogFrame.tsx';
import { ErrorLine } from './ErrorLine.tsx';
import { Form } from './Form.tsx';

interface FormDialogProps {
  title: string;
  description: ReactNode;
  busy: boolean;
  /** Why the last attempt failed, or an empty text. */
  error: string;
  submitLabel: string;
  canSubmit: boolean;
  submit: () => void;
  close: () => void;
  children: ReactNode;
}

/** A dialog with a few fields. It stays as it is while its answer is carried out. */
export function FormDialog({
  title,
  description,
  busy,
  error,
  submitLabel,
  canSubmit,
  submit,
  close,
  children,
}: FormDialogProps) {
  const formId = useId();
  return (
    <DialogFrame title={title} description={description} busy={busy} holdsInput onClose={close}>
      <Form id={formId} className="grid gap-3" onSubmit={() => canSubmit && !busy && submit()}>
        {children}
      </Form>
      <ErrorLine text={error} />
      <DialogFooter>
        <Button variant="outline" disabled={busy} onClick={close}>
          取消
        </Button>
        <Button type="submit" form={formId} disabled={busy || !canSubmit}>
          {submitLabel}
        </Button>
      </DialogFooter>
    </DialogFrame>
  );
}
