/*
 * Collects a document's title, source and text, typed by hand or taken from a local file, and
 * passes them on for saving. Typing and file reading meet in the shared draft store: a field
 * changes its own part, while a file that was read replaces the whole draft. Submitting checks
 * what the store holds at that moment and then awaits onSave, whose owner reads the same store.
 * The screen's lock disables the inputs while the screen is loading or busy.
 */
import { FolderOpen } from 'lucide-react';
import { useRef } from 'react';
import { knowledgeTextLimit } from '../../../../shared/enterprise.ts';
import { type Store, useStore } from '../../../lib/store.ts';
import { classes } from '../../../shell/classes.ts';
import { Button } from '../../../shell/ui/Button.tsx';
import { Field } from '../../../shell/ui/Field.tsx';
import { Input } from '../../../shell/ui/Input.tsx';
import { LongTextField } from '../../../shell/ui/LongTextField.tsx';
import { KnowledgeForm } from '../KnowledgeForm.tsx';
import { isLocked, type KnowledgeDraft, type KnowledgeScreen } from '../knowledgeScreen.ts';
import {
  knowledgeExtensions,
  LONGEST_SOURCE,
  LONGEST_TITLE,
  readLocalKnowledgeFile,
} from './knowledgeFile.ts';

interface ImportPanelProps {
  screen: KnowledgeScreen;
  /** The enterprise and its project. */
  location: string;
  /** The draft outlives the panel. */
  draft: Store<KnowledgeDraft>;
  onSave: () => Promise<void>;
}

/**
 * Throws a text meant for the user. A title of spaces counts as missing here, although it
 * satisfies the input's `required`. The length is taken before trimming, so blanks at either end
 * of the text count towards the limit.
 */
function check({ title, text }: KnowledgeDraft): void {
  if (!title.trim() || !text.trim()) throw new Error('请填写资料标题和正文。');
  if (text.length > knowledgeTextLimit) {
    throw new Error('正文超过 24,000 字符，请删减或拆分后保存。');
  }
}

/** Turns a local file or a pasted text into a document. Only the text leaves the computer. */
export function ImportPanel({ screen, location, draft, onSave }: ImportPanelProps) {
  const locked = useStore(screen.state, isLocked);
  const picker = useRef<HTMLInputElement>(null);
  const { title, source, text } = useStore(draft);
  // Counts UTF-16 units, as check does, so one emoji can add 2. The text field sets no maximum: an
  // overlong text stays there to be shortened while the save button is disabled.
  const isTooLong = text.length > knowledgeTextLimit;
  // Starts from the store rather than from the rendered values, so two changes before the next
  // render do not undo each other.
  const change = (part: Partial<KnowledgeDraft>) => draft.set({ ...draft.get(), ...part });
  const read = (file: File) =>
    screen.runExclusive(async () => {
      // The draft is replaced after the reading has succeeded; a refused file leaves what was
      // typed. The status has to be set inside the task, because runExclusive empties it at the
      // start.
      draft.set(await readLocalKnowledgeFile(file));
      screen.setStatus('本机预览已生成。请检查正文后保存。');
    });
  return (
    <KnowledgeForm
      screen={screen}
      aria-label="导入资料"
      className="grid gap-3 rounded-lg border p-4"
      onSubmit={async () => {
        // Throws before onSave is called, so an incomplete draft is not sent.
        check(draft.get());
        await onSave();
      }}
    >
      <div className="flex flex-wrap items-start gap-3">
        <div className="min-w-0 flex-1 basis-60">
          <p>保存归属：{location}</p>
          <p className="text-xs text-pretty text-text-secondary">
            粘贴正文，或从本机文件提取原文后检查预览。保存时提交提取出的文本和来源，原始文件留在本机。
          </p>
        </div>
        <Button
          variant="outline"
          size="sm"
          disabled={locked}
          onClick={() => picker.current?.click()}
        >
          <FolderOpen aria-hidden />
          选择本机文件
        </Button>
        <input
          ref={picker}
          hidden
          type="file"
          aria-label="选择本机文件"
          accept={knowledgeExtensions.join(',')}
          onChange={({ target }) => {
            // After a cancelled choice there may be no file, and nothing is read. The file must be
            // taken out before the value is emptied, which empties the input's list as well.
            const [file] = target.files ?? [];
            // The same file can be chosen again.
            target.value = '';
            if (file) void read(file);
          }}
        />
      </div>
      <div className="grid gap-3 @md:grid-cols-2">
        <Field label="资料标题">
          <Input
            required
            maxLength={LONGEST_TITLE}
            disabled={locked}
            value={title}
            onChange={({ target }) => change({ title: target.value })}
          />
        </Field>
        <Field label="来源">
          <Input
            maxLength={LONGEST_SOURCE}
            disabled={locked}
            value={source}
            onChange={({ target }) => change({ source: target.value })}
          />
        </Field>
      </div>
      <LongTextField
        label="正文预览"
        required
        rows={6}
        disabled={locked}
        value={text}
        onChange={({ target }) => change({ text: target.value })}
      />
      <div className="flex items-center justify-end gap-3">
        <span
          className={classes(
            'text-xs tabular-nums',
            isTooLong ? 'text-text-danger' : 'text-text-tertiary',
          )}
        >
          {text.length.toLocaleString('zh-CN')} / 24,000 字符
        </span>
        <Button type="submit" size="sm" disabled={locked || isTooLong}>
          保存到企业项目
        </Button>
      </div>
    </KnowledgeForm>
  );
}
