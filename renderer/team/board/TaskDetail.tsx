/*
 * Shows one task for editing and offers the actions that move it on. Fields render from the `task`
 * prop, and each change goes to the board as a function of the stored task, so no draft copy is
 * held here. The status decides what is possible: it selects the review steps and locks most
 * fields once the task is published. Review steps and deletion replace the button just pressed, so
 * both render synchronously and then place the focus themselves.
 */
import { Download, Send, Trash2 } from 'lucide-react';
import { useRef } from 'react';
import { flushSync } from 'react-dom';
import { cutText } from '../../../shared/cutText.ts';
import { download } from '../../shell/files/download.ts';
import { safeFileName } from '../../shell/files/safeFileName.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Field } from '../../shell/ui/Field.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { LongTextField } from '../../shell/ui/LongTextField.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { RoleSelect } from './RoleSelect.tsx';
import type { TaskBoard, TaskBoardState } from './taskBoard.ts';
import { TaskStatusBadge } from './TaskStatusBadge.tsx';
import { TaskVersions } from './TaskVersions.tsx';
import {
  applyTaskAction,
  editTask,
  isUsable,
  longestTexts,
  type TaskAction,
  type TaskFields,
  taskName,
  type TaskStatus,
  type WorkbenchTask,
} from './workbenchTasks.ts';

/**
 * Applied before `.json` is added, so that a long name cannot cost the file its extension.
 */
const NAME_LENGTH = 80;

/**
 * Writes the whole task object, indented by two spaces, including fields that the page does not
 * show.
 */
function exportTask(task: WorkbenchTask): void {
  const name = `${cutText(safeFileName(taskName(task)), NAME_LENGTH)}.json`;
  download(new File([JSON.stringify(task, null, 2)], name, { type: 'application/json' }));
}

interface TaskDetailProps {
  board: TaskBoard;
  state: TaskBoardState;
  task: WorkbenchTask;
  onStart: (text: string) => Promise<void>;
}

/** Everything about one task. What is typed is stored at once. */
export function TaskDetail({ board, state, task, onStart }: TaskDetailProps) {
  // Locks the title, brief, role, draft and review opinion. The schedule stays editable and the
  // handover button stays available.
  const isFinal = task.status === 'published';
  // The type parameter ties the value to its field, so a role cannot be written into the title.
  // The updater works on the task the board passes in, not on the one captured by this render.
  const edit = <Field extends keyof TaskFields>(field: Field, value: TaskFields[Field]) =>
    board.typeInSelected((stored) => editTask(stored, field, value));
  return (
    <div className="grid max-w-2xl grid-cols-1 gap-3">
      <header className="flex items-start gap-3">
        <div className="min-w-0 flex-1">
          <h3 className="flex items-center gap-2 text-md font-semibold">
            <span className="truncate" title={taskName(task)}>
              {taskName(task)}
            </span>
            <TaskStatusBadge status={task.status} />
          </h3>
          <p className="line-clamp-3 whitespace-pre-line text-text-secondary wrap-anywhere">
            {task.brief}
          </p>
        </div>
        <Button
          variant="outline"
          size="sm"
          disabled={state.isHandingOver}
          onClick={() => void board.handOver(onStart)}
        >
          {state.isHandingOver ? <Spinner className="size-4" /> : <Send aria-hidden />}
          交给聊天助手
        </Button>
      </header>
      <p className="text-xs text-pretty text-text-tertiary">
        请将聊天助手生成的草稿手工回填。复核通过后，请到对应平台手工发布。
      </p>
      <Field label="任务标题">
        <Input
          readOnly={isFinal}
          value={task.title}
          onChange={(event) => edit('title', event.target.value)}
        />
      </Field>
      <LongTextField
        label="任务要求"
        readOnly={isFinal}
        rows={3}
        value={task.brief}
        onChange={(event) => edit('brief', event.target.value)}
      />
      <div className="grid grid-cols-2 gap-3">
        <RoleSelect
          disabled={isFinal}
          value={task.role}
          onValueChange={(role) => edit('role', role)}
        />
        <Field label="本地排期" hint="排期仅作记录。自动化请在任务中心设置。">
          <Input
            type="datetime-local"
            lang="zh-CN"
            max="9999-12-31T23:59"
            value={task.scheduled}
            onChange={(event) => edit('scheduled', event.target.value)}
          />
        </Field>
      </div>
      <LongTextField
        label="草稿"
        readOnly={isFinal}
        limit={longestTexts.draft}
        rows={8}
        value={task.draft}
        onChange={(event) => edit('draft', event.target.value)}
      />
      <LongTextField
        label="复核意见"
        readOnly={isFinal}
        limit={longestTexts.review}
        rows={3}
        value={task.review}
        onChange={(event) => edit('review', event.target.value)}
      />
      <ReviewButtons board={board} task={task} />
      <TaskVersions board={board} task={task} />
      <footer className="flex flex-wrap gap-2 border-t pt-3">
        <Button variant="ghost" size="sm" onClick={() => exportTask(task)}>
          <Download aria-hidden />
          导出任务 JSON
        </Button>
        <DeleteButtons board={board} isAsking={state.asksToDelete} />
      </footer>
    </div>
  );
}

/**
 * Shared by `draft` and `revise`, so a returned task is submitted again under the same condition
 * as a new one.
 */
const submit = { action: 'submit', label: '提交复核', needs: 'draft' } as const;

/** `needs` names the text without which a step cannot be taken. The last step is the main one. */
const reviewSteps: Readonly<
  Record<TaskStatus, readonly { action: TaskAction; label: string; needs?: 'draft' | 'review' }[]>
> = {
  draft: [submit],
  revise: [submit],
  review: [
    { action: 'return', label: '按意见退回', needs: 'review' },
    { action: 'approve', label: '通过复核' },
  ],
  approved: [{ action: 'publish', label: '标记已手工发布' }],
  published: [],
};

/**
 * Shows the steps that the current status allows. With `review` there are two: sending back is
 * disabled until the review text is usable, while approval names no required text and is always
 * enabled.
 */
function ReviewButtons({ board, task }: { board: TaskBoard; task: WorkbenchTask }) {
  const group = useRef<HTMLDivElement>(null);
  const steps = reviewSteps[task.status];
  // Published tasks have no further step. The ref hook stands above this return because hooks must
  // run in the same order on every render.
  if (steps.length === 0) return null;
  /** The next step is one Tab away, but a second Enter does not take it. */
  const act = (action: TaskAction) => {
    // The new status has to be rendered before the focus moves, since the pressed button may
    // disappear with it.
    flushSync(() => board.changeSelected((stored) => applyTaskAction(stored, action)));
    // The group is focusable by script but is not a Tab stop. After publishing it is no longer
    // rendered, so the ref is null and nothing is focused here.
    group.current?.focus({ preventScroll: true });
  };
  // The last index gets the filled style. In `review`, index 0 is outlined and index 1 is filled,
  // while a lone step is index 0 of 1 and therefore filled.
  return (
    <div ref={group} tabIndex={-1} className="flex justify-end gap-2 rounded-md">
      {steps.map(({ action, label, needs }, index) => (
        <Button
          key={action}
          size="sm"
          variant={index === steps.length - 1 ? 'default' : 'outline'}
          disabled={needs !== undefined && !isUsable(task, needs)}
          onClick={() => act(action)}
        >
          {label}
        </Button>
      ))}
    </div>
  );
}

/**
 * Deleting takes two presses. The first sets the flag on the board, which swaps the button for a
 * confirm and a keep button. Focus starts on the keep button, so a repeated Enter does not delete.
 */
function DeleteButtons({ board, isAsking }: { board: TaskBoard; isAsking: boolean }) {
  // Attached only while the board is not asking, so it is null as long as the two answers are
  // shown.
  const deleteButton = useRef<HTMLButtonElement>(null);
  if (!isAsking) {
    return (
      <Button ref={deleteButton} variant="ghost" size="sm" onClick={() => board.askToDelete(true)}>
        <Trash2 aria-hidden />
        删除任务
      </Button>
    );
  }
  const keep = () => {
    // Without the synchronous render the delete button would not be back yet, and the focus call
    // below would find a null ref.
    flushSync(() => board.askToDelete(false));
    deleteButton.current?.focus();
  };
  return (
    <>
      <Button variant="destructive" size="sm" onClick={() => board.deleteSelected()}>
        确认删除任务
      </Button>
      <Button
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- it stands where the pressed button was
        autoFocus
        variant="outline"
        size="sm"
        onClick={keep}
      >
        保留任务
      </Button>
    </>
  );
}
