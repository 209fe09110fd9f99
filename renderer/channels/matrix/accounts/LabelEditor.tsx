/*
 * Creates, renames and deletes labels with one small form. While edited is unset, submitting
 * creates a label; once it is set, submitting renames that label. Each request goes out through
 * changeLabels, and the form is cleared after it only when the answer is true, so a failed change
 * leaves the typed name in place.
 */
import { useRef, useState } from 'react';
import type { MatrixLabel } from '../../../../shared/matrix.ts';
import { showConfirmDialog } from '../../../shell/dialogs/messageBox.ts';
import { Button } from '../../../shell/ui/Button.tsx';
import { Form } from '../../../shell/ui/Form.tsx';
import { Input } from '../../../shell/ui/Input.tsx';
import { useMatrixWorkspace } from '../matrixWorkspace.ts';

/**
 * Limits what can be typed, counted before the spaces at the ends are trimmed.
 */
const LONGEST_NAME = 256;

type LabelOperation = 'label_create' | 'label_edit' | 'label_delete';

interface LabelEditorProps {
  /** The label by which the list is filtered. */
  current: MatrixLabel | undefined;
  changeLabels: (operation: LabelOperation, payload: object) => Promise<boolean>;
}

export function LabelEditor({ current, changeLabels }: LabelEditorProps) {
  const { busy } = useMatrixWorkspace();
  const [typed, setTyped] = useState('');
  // Held apart from current: if the filter moves from label A to label B during a rename, saving
  // still sends the id of A.
  const [edited, setEdited] = useState<MatrixLabel>();
  const nameField = useRef<HTMLInputElement>(null);
  const labelName = typed.trim();
  // Called without a label, it ends a rename and empties the field.
  const edit = (label?: MatrixLabel) => {
    setEdited(label);
    setTyped(label?.labelName ?? '');
  };

  async function save(): Promise<void> {
    const hasSaved = edited
      ? await changeLabels('label_edit', { labelName, labelId: edited.labelId })
      : await changeLabels('label_create', { labelName });
    if (hasSaved) edit();
  }

  async function remove({ labelId }: MatrixLabel): Promise<void> {
    const isConfirmed = await showConfirmDialog({
      title: '删除当前标签？',
      confirmLabel: '删除标签',
      tone: 'danger',
      icon: 'trash',
    });
    // The request is sent only after the user confirms; declining leaves the form as it was.
    if (isConfirmed && (await changeLabels('label_delete', { labelId }))) edit();
  }

  return (
    <div className="grid gap-2">
      <Form
        className="flex gap-2"
        onSubmit={() => {
          // The same test as on the submit button, so a submit that reaches the form in another
          // way is held back too.
          if (labelName && !busy) void save();
        }}
      >
        <Input
          ref={nameField}
          aria-label="标签名称"
          placeholder="标签名称"
          maxLength={LONGEST_NAME}
          className="h-8 flex-1 text-sm"
          value={typed}
          onChange={({ target }) => setTyped(target.value)}
        />
        <Button type="submit" size="sm" variant="outline" disabled={busy || !labelName}>
          {edited ? '保存名称' : '新建标签'}
        </Button>
        {edited && (
          <Button size="sm" variant="ghost" className="px-2" onClick={() => edit()}>
            取消
          </Button>
        )}
      </Form>
      {current && !edited && (
        <div className="flex gap-1">
          <Button
            size="xs"
            variant="ghost"
            onClick={() => {
              edit(current);
              // The clicked button goes away once edited is set, so the focus moves to the field
              // where the name is changed.
              nameField.current?.focus();
            }}
          >
            重命名当前标签
          </Button>
          <Button size="xs" variant="ghost" disabled={busy} onClick={() => void remove(current)}>
            删除标签
          </Button>
        </div>
      )}
    </div>
  );
}
