/*
 * Lets the user correct the title and text of a draft and save it to the chosen destination. The
 * draft itself lives in the reader's store: each keystroke goes to `reader.editPreview` and comes
 * back as the `preview` prop. The component keeps just the draft it first saw, to tell whether
 * anything was changed.
 */
import { useEffect, useRef, useState } from 'react';
import { knowledgeTextLimit } from '../../../../shared/enterprise.ts';
import { useStore } from '../../../lib/store.ts';
import { classes } from '../../../shell/classes.ts';
import { useLibraryEdits } from '../../../shell/navigation/unsavedEdits.ts';
import { Button } from '../../../shell/ui/Button.tsx';
import { Field } from '../../../shell/ui/Field.tsx';
import { Input } from '../../../shell/ui/Input.tsx';
import { LongTextField } from '../../../shell/ui/LongTextField.tsx';
import { LONGEST_TITLE } from '../files/knowledgeFile.ts';
import type { KnowledgeDestination, KnowledgeDraft } from '../knowledgeScreen.ts';
import type { WeComReader } from './weComReader.ts';

interface ImportPreviewProps {
  reader: WeComReader;
  preview: KnowledgeDraft;
  destination: KnowledgeDestination | undefined;
}

/** What was read, to be corrected and saved. */
export function ImportPreview({ reader, preview, destination }: ImportPreviewProps) {
  const busy = useStore(reader.actions.isBusy);
  const panel = useRef<HTMLElement>(null);
  // Runs once per mount, so the panel comes into view when a draft appears and typing doesn't
  // scroll the page again.
  useEffect(() => {
    panel.current?.scrollIntoView({ block: 'nearest' });
  }, []);
  const { title, text } = preview;
  // `useState` ignores later props, so this stays the draft as first read. The reader clears the
  // preview before reading another, which unmounts this component and gives the next draft its own
  // baseline.
  const [read] = useState(preview);
  useLibraryEdits(title !== read.title || text !== read.text);
  // Counts the text untrimmed, because `reader.save` sends it just as it stands here.
  const isTooLong = text.length > knowledgeTextLimit;
  return (
    <section
      ref={panel}
      aria-label="导入预览"
      // What comes of saving stands below it.
      className="grid scroll-mb-10 gap-3 rounded-lg border p-4"
    >
      <h3 className="text-md font-semibold">导入预览</h3>
      <Field label="资料标题">
        <Input
          maxLength={LONGEST_TITLE}
          disabled={busy}
          value={title}
          onChange={({ target }) => reader.editPreview({ title: target.value })}
        />
      </Field>
      <LongTextField
        label="资料正文"
        rows={8}
        disabled={busy}
        value={text}
        onChange={({ target }) => reader.editPreview({ text: target.value })}
      />
      {destination ? (
        <div className="flex flex-wrap items-center justify-end gap-x-3 gap-y-2">
          <span
            className={classes(
              'min-w-0 flex-1 text-xs wrap-anywhere tabular-nums',
              isTooLong ? 'text-text-danger' : 'text-text-secondary',
            )}
          >
            保存至 {destination.name} · {text.length.toLocaleString('zh-CN')} / 24,000 字符
          </span>
          <Button
            size="sm"
            disabled={busy || !title.trim() || !text.trim() || isTooLong}
            onClick={() => void reader.save(destination)}
          >
            保存到企业知识库
          </Button>
        </div>
      ) : (
        <p className="text-text-secondary">选择有编辑权限的企业项目后可以保存。</p>
      )}
    </section>
  );
}
