/*
 * Collects the title, brief and role of a new task and hands them to the board on submit. Typed
 * text lives in this component's state, and the board holds a copy only across a forced close. On
 * mount the state starts from that copy if there is one, then the copy is cleared. A billing
 * change puts the current fields back, so the next form that opens continues from them.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import { appEvents, listenAppEvent } from '../../agent/appEvents.ts';
import { useFormEdits } from '../../shell/navigation/unsavedEdits.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Field } from '../../shell/ui/Field.tsx';
import { Form } from '../../shell/ui/Form.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { LongTextField } from '../../shell/ui/LongTextField.tsx';
import type { ExpertRoleKey } from '../../../shared/expertRoles.ts';
import { RoleSelect } from './RoleSelect.tsx';
import { longestTexts } from './workbenchTasks.ts';
import { NEW_TASK } from './pages.ts';
import type { TaskBoard } from './taskBoard.ts';

interface NewTaskFormProps {
  board: TaskBoard;
  /** The role that is chosen at first. */
  role: ExpertRoleKey;
}

export function NewTaskForm({ board, role }: NewTaskFormProps) {
  // The initializer runs once per mount, so a later change of `role` has no effect on a mounted
  // form. A kept task wins over `role`, including its own role.
  const [fields, setFields] = useState(
    () => board.unfinishedTask() ?? { title: '', brief: '', role },
  );
  const change = (part: Partial<typeof fields>) => setFields({ ...fields, ...part });
  // Only text counts as an edit. Spaces alone, or a different role with both texts empty, leave
  // the form free to close without a question.
  useFormEdits(NEW_TASK, (fields.title + fields.brief).trim() !== '');
  // An effect event sees the fields of the latest render, so the listener below need not be
  // registered again on each keystroke.
  const keep = useEffectEvent(() => board.keepUnfinished(fields));
  useEffect(() => {
    // The state initializer has already read the kept task by now. Clearing it earlier would lose
    // the text, and not clearing it would bring it back in later forms.
    board.keepUnfinished();
    // The task centre closes then, whatever has been typed.
    return listenAppEvent(appEvents.BILLING_CHANGED, () => keep());
  }, [board]);
  return (
    <Form className="grid max-w-2xl gap-3" onSubmit={() => board.addTask(fields)}>
      <h3 className="text-md font-semibold">新建任务</h3>
      <Field label="任务标题">
        <Input
          // oxlint-disable-next-line jsx-a11y/no-autofocus -- the user has just asked for this form
          autoFocus
          required
          maxLength={120}
          value={fields.title}
          onChange={(event) => change({ title: event.target.value })}
        />
      </Field>
      <LongTextField
        label="任务要求"
        required
        limit={longestTexts.brief}
        rows={6}
        value={fields.brief}
        onChange={(event) => change({ brief: event.target.value })}
      />
      <RoleSelect value={fields.role} onValueChange={(chosen) => change({ role: chosen })} />
      <footer className="flex justify-end gap-2">
        <Button variant="outline" size="sm" onClick={() => board.closeForm()}>
          取消
        </Button>
        <Button type="submit" size="sm">
          创建任务
        </Button>
      </footer>
    </Form>
  );
}
