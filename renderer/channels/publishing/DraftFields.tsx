/*
 * Edits the current channel's draft: its title, body, notes and attached files. Each change goes
 * to the desk as a partial edit and comes back through the desk's state as the value shown, so
 * these components keep no copy of the text. Above the fields, texts from the team's workbench can
 * be imported; below them, files are added and removed.
 */
import { Paperclip } from 'lucide-react';
import { useRef } from 'react';
import { channelPlatformNames } from '../../../shared/publishingChannels.ts';
import { useStore } from '../../lib/store.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Field } from '../../shell/ui/Field.tsx';
import { FileButton } from '../../shell/ui/FileButton.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { LongTextField } from '../../shell/ui/LongTextField.tsx';
import { Select } from '../../shell/ui/Select.tsx';
import { importableTasks, type PublishingDesk } from './publishingDesk.ts';
import { channelFields } from './publishingDrafts.ts';

/**
 * The page mounts this with the channel as its key, so a change of channel builds new inputs
 * instead of reusing those of the last draft.
 */
export function DraftFields({ desk }: { desk: PublishingDesk }) {
  // When `tasks` is missing, a hint to paste the text takes the place of the import. A list
  // without importable tasks shows neither.
  const state = useStore(desk.state);
  const { channel, drafts } = state;
  const { title, body, notes } = drafts[channel];
  const heading = `${channelPlatformNames[channel]}交付稿`;
  return (
    <section aria-label={heading} className="grid grid-cols-1 gap-3">
      <h4 className="font-semibold">{heading}</h4>
      {state.tasks ? (
        <TaskImport desk={desk} />
      ) : (
        <p className="text-text-secondary">无法读取员工工作台稿件。可直接粘贴正文。</p>
      )}
      <Field label="标题">
        <Input value={title} onChange={({ target }) => desk.edit({ title: target.value })} />
      </Field>
      <LongTextField
        label={channelFields[channel].body}
        rows={10}
        value={body}
        onChange={({ target }) => desk.edit({ body: target.value })}
      />
      <LongTextField
        label={channelFields[channel].notes}
        rows={4}
        value={notes}
        onChange={({ target }) => desk.edit({ notes: target.value })}
      />
      <Attachments desk={desk} />
    </section>
  );
}

/**
 * The select works as a menu: its value stays null, so choosing an entry starts an import and
 * nothing remains selected.
 */
function TaskImport({ desk }: { desk: PublishingDesk }) {
  const tasks = importableTasks(useStore(desk.state));
  const isBusy = useStore(desk.actions.isBusy);
  if (tasks.length === 0) return null;
  return (
    <Field label="导入员工工作台已通过稿件">
      <Select
        placeholder="选择稿件"
        disabled={isBusy}
        value={null}
        options={tasks.map(({ id, title }) => ({
          value: id,
          label: (
            <span title={title} className="block max-w-[calc(var(--anchor-width)-3rem)] truncate">
              {title}
            </span>
          ),
        }))}
        onValueChange={(chosen) => {
          // The select hands back only an id, so the task is looked up again; a value that matches
          // none does nothing.
          const task = tasks.find(({ id }) => id === chosen);
          if (task) void desk.importTask(task);
        }}
      />
    </Field>
  );
}

/**
 * Shows only the files of the current channel. The list hides itself through `empty:hidden`, which
 * works only as long as the `ul` renders no child at all.
 */
function Attachments({ desk }: { desk: PublishingDesk }) {
  const { channel, attachments } = useStore(desk.state);
  const addButton = useRef<HTMLButtonElement>(null);
  // The wording follows the channel: for xiaohongshu it gives 添加封面、配图.
  const label = `添加${channelFields[channel].attachments}`;
  const remove = (file: File) => {
    // The pressed button goes, and with it the focus.
    addButton.current?.focus();
    desk.removeAttachment(file);
  };
  return (
    <div className="grid grid-cols-1 justify-items-start gap-1.5">
      <FileButton
        ref={addButton}
        multiple
        chooserLabel={label}
        variant="outline"
        size="sm"
        onChoose={desk.addAttachment}
      >
        <Paperclip aria-hidden />
        {label}
      </FileButton>
      <p className="text-xs text-pretty text-text-tertiary">
        素材仅在本次打开期间保留。导出可保存完整素材包。
      </p>
      <ul aria-label="素材" className="w-full divide-y empty:hidden">
        {attachments[channel].map((file, index) => (
          // oxlint-disable-next-line react/no-array-index-key -- the same file can be there twice
          <li key={index} className="flex items-center gap-2 py-1">
            <span className="min-w-0 flex-1 truncate" title={file.name}>
              {file.name}
            </span>
            <Button
              variant="ghost"
              size="xs"
              aria-label={`移除 ${file.name}`}
              onClick={() => remove(file)}
            >
              移除
            </Button>
          </li>
        ))}
      </ul>
    </div>
  );
}
