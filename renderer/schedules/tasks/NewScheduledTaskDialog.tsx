/*
 * Draws the form for a new scheduled task and decides when it may be sent. The values, the loading
 * and the sending live in useNewTask; the parts here read its `form` and hand back partial changes
 * through `change`, so there is no second copy of a value to keep in step. While an activity is
 * under way the fields and both footer buttons are locked. Closing goes through closeForm, whereas
 * a created task is reported by the hook through onCreated.
 */
import { TriangleAlert } from 'lucide-react';
import { type ReactNode, useDeferredValue, useMemo } from 'react';
import { classifyLocalOnlyRequest } from '../../../shared/cloudHosting.ts';
import { ProjectPicker } from '../../sessions/ProjectPicker.tsx';
import { closeForm, useFormEdits } from '../../shell/navigation/unsavedEdits.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { DialogFooter } from '../../shell/ui/Dialog.tsx';
import { DialogFrame } from '../../shell/ui/DialogFrame.tsx';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { Field } from '../../shell/ui/Field.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { Select } from '../../shell/ui/Select.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { needsExtensions } from './newTask.ts';
import { PromptBox } from './PromptBox.tsx';
import { RepeatFields } from './RepeatFields.tsx';
import { taskTemplates } from './taskTemplates.ts';
import { type NewTask, TASK_NAME_LENGTH, type TaskOrigin, useNewTask } from './useNewTask.ts';

export type { TaskOrigin } from './useNewTask.ts';

/**
 * A need listed here has its own wording. Any other one falls through `??` in PlaceNote to the
 * general sentence, which names the need itself.
 */
const placeNotes: Readonly<Record<string, string>> = {
  '': '',
  企微存档: '如需脱机同步，请在「应用 → 连接器」中配置企业微信会话存档。',
};

/** Where the task runs, and what its words will need there. */
function PlaceNote({ prompt }: { prompt: string }) {
  // A long text is looked through when the keys leave time for it.
  const text = useDeferredValue(prompt);
  // While keys are being pressed the deferred text stays the same, so those renders reuse the last
  // result instead of looking through the prompt again.
  const need = useMemo(() => classifyLocalOnlyRequest(text), [text]);
  const note = placeNotes[need] ?? `涉及${need}，请检查登录状态、连接器及扩展权限。`;
  return <p className="text-text-secondary">本机执行 · 运行时请保持电脑和 Orvane 在线。{note}</p>;
}

/**
 * Undefined means that the list has not arrived yet, an empty list that there is nothing to
 * choose. Only the second case tells the user to fill the form by hand.
 */
const conversationHint = (sessions: NewTask['sessions']) => {
  if (!sessions) return '正在获取对话…';
  return sessions.length > 0 ? '选择一段对话' : '暂无对话，可手动填写';
};

/** Fills the form with what is chosen, any number of times: it never holds a value itself. */
function SourceSelect({ origin, task }: { origin: 'session' | 'template'; task: NewTask }) {
  const { sessions, activity } = task;
  const isTemplate = origin === 'template';
  const hint = isTemplate ? '选择工作流模板' : conversationHint(sessions);
  const names = isTemplate
    ? taskTemplates.map(({ title }) => title)
    : (sessions ?? []).map(({ name }) => name || '未命名对话');
  // The value is the position and not the label, because labels can repeat: two conversations
  // without a name read the same. The third template has the value '2' and is taken with
  // takeTemplate(2).
  const options = names.map((label, index) => ({ value: String(index), label }));
  return (
    <Field label={isTemplate ? '选择模板' : '选择最近对话，仅带入最后一条用户文字'}>
      <Select
        aria-label={isTemplate ? '选择模板' : '选择最近对话'}
        disabled={activity !== undefined}
        placeholder={activity === 'loading' ? '正在读取…' : hint}
        options={options.length > 0 ? options : [{ value: '', label: hint, disabled: true }]}
        value={null}
        onValueChange={(chosen) => {
          // Looked up in the same list that the labels were made from, so the position fits.
          // Without such a session the choice does nothing.
          const session = sessions?.[Number(chosen)];
          if (isTemplate) task.takeTemplate(Number(chosen));
          else if (session) void task.takeSession(session);
        }}
      />
    </Field>
  );
}

/**
 * The select deals in strings while the form keeps a boolean: 'auto' becomes true, and anything
 * else false.
 */
const extensionRights = [
  { value: 'off', label: '不使用扩展' },
  { value: 'auto', label: '允许自动执行已启用的扩展' },
] as const;

/**
 * The children should be one run of text. Beside the icon they fill the second column of the grid;
 * a second element would slip into the narrow icon column of the next row.
 */
function Warning({ children }: { children: ReactNode }) {
  return (
    <p className="grid grid-cols-[16px_1fr] gap-2 text-text-secondary">
      <TriangleAlert aria-hidden className="mt-0.5 size-4 text-text-warning" strokeWidth={1.75} />
      {children}
    </p>
  );
}

/**
 * Registering the edits and asking to close must use the same key, or closing would not concern
 * this form's edits.
 */
const NEW_TASK = 'new scheduled task';

interface NewScheduledTaskDialogProps {
  /**
   * 'session' and 'template' show a list to fill the form from; 'blank' shows none.
   */
  origin: TaskOrigin;
  onClose: () => void;
  /** Called once, after the agent has taken the task; the caller closes the dialog. */
  onCreated: () => void;
}

export function NewScheduledTaskDialog({
  origin,
  onClose,
  onCreated,
}: NewScheduledTaskDialogProps) {
  // The hook gets onCreated itself, so a created task does not pass through `close` and its
  // handling of unsaved edits.
  const task = useNewTask(origin, onCreated);
  const { form, change, activity, error } = task;
  const { name, prompt, model, project, groupId, extensionsAllowed } = form;
  // Covers reading a source as well as creating, so nothing typed meanwhile can clash with what is
  // being filled in or sent.
  const busy = activity !== undefined;
  useFormEdits(NEW_TASK, task.isWritten);
  // Shared by the frame and the cancel button, so that neither way out skips the unsaved edits.
  const close = () => void closeForm(NEW_TASK, onClose);
  const lacksExtensions = needsExtensions(form);
  // Spaces alone do not count: a task named '周报' with the prompt '  ' cannot be sent. A form that
  // still needs extensions is held back too, even with every field filled in.
  const isComplete = name.trim() !== '' && prompt.trim() !== '' && model !== '' && !lacksExtensions;
  // RepeatFields gets the whole form as its schedule, and its changes go into the same form. The
  // note on skipped months begins with day 29, as every month has a 28th: day 28 shows nothing
  // extra, day 31 does. The note on working without extensions gives way to the warning about
  // local paths, so the two never stand together.
  return (
    <DialogFrame
      title="新建定时任务"
      className="data-nested-dialog-open:brightness-75 sm:max-w-[600px]"
      busy={busy}
      holdsInput
      onClose={close}
    >
      <div className="-mx-6 grid gap-4 overflow-y-auto px-6 py-1">
        <PlaceNote prompt={prompt} />
        {origin !== 'blank' && <SourceSelect origin={origin} task={task} />}
        <Input
          aria-label="任务名称"
          placeholder="输入任务名称"
          maxLength={TASK_NAME_LENGTH}
          disabled={busy}
          value={name}
          onChange={({ target }) => change({ name: target.value })}
        />
        <PromptBox task={task} />
        <div className="-ml-2 flex flex-wrap items-center justify-between gap-2">
          <ProjectPicker
            foldersOnly
            workingDir={project}
            groupId={groupId}
            disabled={busy}
            onChoose={(folder, group) => change({ project: folder, groupId: group })}
          />
          <Select
            aria-label="扩展权限"
            className="w-44"
            disabled={busy}
            options={extensionRights}
            value={extensionsAllowed ? 'auto' : 'off'}
            shownValue={extensionsAllowed ? '自动执行扩展' : '不使用扩展'}
            onValueChange={(chosen) => change({ extensionsAllowed: chosen === 'auto' })}
          />
        </div>
        {!extensionsAllowed && !lacksExtensions && (
          <p className="text-text-secondary">
            不使用扩展时，任务只能根据提示词写出文字，不能读取资料、上网或保存文件。
          </p>
        )}
        {lacksExtensions && (
          <Warning>引用的是本机路径。访问文件需允许自动执行扩展，或移除引用。</Warning>
        )}
        {extensionsAllowed && (
          <Warning>
            任务会自动调用运行时已启用的扩展，无需逐次确认。请核对提示词和引用路径。
          </Warning>
        )}
        <hr />
        <RepeatFields schedule={form} disabled={busy} onChange={change} />
        <p className="flex flex-wrap items-baseline gap-x-4">
          <span>
            <span className="mr-2 text-text-secondary">有效期</span>长期有效
          </span>
          <span className="text-xs text-text-tertiary">
            {form.frequency === 'monthly' &&
              form.monthDay > 28 &&
              '当月没有该日期时，自动跳过该月。'}
            按本机时间执行，请保持应用运行。可随时暂停或删除。
          </span>
        </p>
      </div>
      {error && (
        <div className="flex items-start justify-between gap-2">
          <ErrorLine text={error} />
          {task.canRetry && (
            <Button size="xs" variant="outline" onClick={task.retry}>
              重试
            </Button>
          )}
        </div>
      )}
      <DialogFooter>
        <Button variant="outline" disabled={busy} onClick={close}>
          取消
        </Button>
        <Button disabled={busy || !isComplete} onClick={() => void task.submit()}>
          {activity === 'creating' && <Spinner />}
          {activity === 'creating' ? '正在创建…' : '确定'}
        </Button>
      </DialogFooter>
    </DialogFrame>
  );
}
