import { memo, useState } from 'react';
import type { EditField, EditPage } from '../../../../shared/office/edit/editPage.ts';
import { Select } from '../../../shell/ui/Select.tsx';
import { Pager } from '../Pager.tsx';
import { type EditModel, TEXT_FIELD } from './editModel.ts';
import { type Editing, useFieldText } from './pageEditing.ts';
import { ParagraphEditor } from './ParagraphEditor.tsx';
import { SheetGrid } from './SheetGrid.tsx';

const hints: Readonly<Record<string, string>> = {
  xlsx: '公式只读，打开 Excel 后重算',
  pptx: '编辑本页文字',
  docx: '编辑段落及表格文字',
};

function WholeText({ field, ...editing }: Editing & { field: EditField }) {
  return (
    <textarea
      {...useFieldText(field, editing)}
      aria-label="编辑正文"
      // A scroll bar that came only when needed would have a long text laid out twice.
      className="mx-3 mt-px mb-3 min-h-0 flex-1 resize-none overflow-y-scroll rounded-[8px] bg-background-primary p-5 font-mono text-sm leading-[22px] caret-accent-ink ring-1 ring-border-primary [text-autospace:no-autospace]"
    />
  );
}

function PageEditor({ page, ...editing }: Editing & { page: EditPage }) {
  const { grid, fields } = page;
  if (grid) return <SheetGrid page={page} grid={grid} {...editing} />;
  if (fields[0]?.id === TEXT_FIELD) return <WholeText field={fields[0]} {...editing} />;
  return <ParagraphEditor page={page} {...editing} />;
}

export const EditPages = memo(function EditPages({
  model: { pages, kind },
  ...editing
}: Editing & { model: EditModel }) {
  const [chosen, setChosen] = useState({ index: 0, name: pages[0]!.name });
  // A file that has changed still shows the sheet that was chosen.
  const isThere = pages[chosen.index]?.name === chosen.name;
  const found = pages.findIndex(({ name }) => name === chosen.name);
  const index = isThere ? chosen.index : Math.max(0, found);
  const setIndex = (next: number) => setChosen({ index: next, name: pages[next]!.name });
  const page = pages[index]!;
  return (
    <>
      <div className="flex min-h-7 shrink-0 items-center justify-between gap-3 px-3.5 pb-1 text-xs">
        {pages.length > 1 ? (
          <Pager unit="页" index={index} count={pages.length} go={setIndex}>
            <Select
              aria-label="选择页面"
              options={pages.map(({ name }, at) => ({ value: String(at), label: name }))}
              value={String(index)}
              onValueChange={(chosen) => setIndex(Number(chosen))}
              className="h-6 w-32 rounded-sm px-2 text-xs"
            />
          </Pager>
        ) : (
          <span className="truncate text-text-secondary">{page.name}</span>
        )}
        <span className="shrink-0 text-text-tertiary">{hints[kind] ?? '纯文本编辑'}</span>
      </div>
      <PageEditor key={index} page={page} {...editing} />
    </>
  );
});
