import { FileText } from 'lucide-react';
import { memo, use, useEffect, useState } from 'react';
import { FileActionsSlot } from '../../tabs/FileActions.tsx';
import { TabNote } from '../../tabs/TabNote.tsx';
import { Pager } from '../Pager.tsx';
import { type DocumentPreview, openDocumentPreview, PLAIN_TEXT_FORMAT } from './documentPreview.ts';
import { ModelPage } from './ModelPage.tsx';
import { PdfPage } from './PdfPage.tsx';

interface Shown extends DocumentPreview {
  readonly file: File;
  readonly error?: string;
  /** Counts from 0. */
  readonly index: number;
}

/** What a Word, PowerPoint, Excel, PDF or text file holds, one page at a time. */
export const EmployeePreview = memo(function EmployeePreview({ file }: { file: File }) {
  const [last, setLast] = useState<Shown>();
  useEffect(() => {
    const left = new AbortController();
    void openDocumentPreview(file, left.signal)
      .catch((error: unknown) => ({
        error: (error instanceof Error && error.message) || '无法生成预览。',
      }))
      .then((result) => left.signal.aborted || setLast({ ...result, file, index: 0 }));
    return () => left.abort();
  }, [file]);
  // The header of a file tab names the file already.
  const isInTab = use(FileActionsSlot) !== undefined;
  const shown: Shown = last?.file === file ? last : { file, index: 0 };
  const { model, pdf, error, index } = shown;
  const count = pdf?.numPages ?? model?.pages.length ?? 0;

  function drawBody() {
    if (error) return <TabNote isAlert>{error}</TabNote>;
    if (pdf) return <PdfPage key={index} pdf={pdf} number={index + 1} />;
    if (!model) return <TabNote>正在读取本地文件…</TabNote>;
    const page = model.pages[index];
    if (!page) return <TabNote>此处没有可提取的内容。</TabNote>;
    return <ModelPage key={index} page={page} isPlainText={model.format === PLAIN_TEXT_FORMAT} />;
  }

  return (
    <>
      <div className="flex min-h-7 shrink-0 items-center gap-2 pr-3 pb-1 pl-3.5">
        {!isInTab && <FileText aria-hidden className="size-4 shrink-0 text-text-secondary" />}
        <div className="mr-auto min-w-0">
          {!isInTab && <b className="block truncate text-sm">{file.name}</b>}
          <p className="text-xs text-text-tertiary">{model?.format ?? '本地只读预览'}</p>
        </div>
        {count > 1 && (
          <Pager
            label="预览分页"
            unit="页"
            index={index}
            count={count}
            go={(next) => setLast({ ...shown, index: next })}
          >
            <span aria-live="polite">
              {index + 1} / {count}
            </span>
          </Pager>
        )}
      </div>
      {drawBody()}
    </>
  );
});
