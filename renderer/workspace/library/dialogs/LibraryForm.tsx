import { type ReactNode, useId } from 'react';
import { Button } from '../../../shell/ui/Button.tsx';
import { DialogFooter } from '../../../shell/ui/Dialog.tsx';
import { DialogFrame } from '../../../shell/ui/DialogFrame.tsx';
import { ErrorLine } from '../../../shell/ui/ErrorLine.tsx';
import { Form } from '../../../shell/ui/Form.tsx';

interface LibraryFormProps {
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
export function LibraryForm({
  title,
  description,
  busy,
  error,
  submitLabel,
  canSubmit,
  submit,
  close,
  children,
}: LibraryFormProps) {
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
