import type { EditField, EditPage } from '../../../../shared/office/edit/editPage.ts';
import { classes } from '../../../shell/classes.ts';
import { DocumentPage } from '../../tabs/DocumentPage.tsx';
import { LongList } from '../LongList.tsx';
import { headingClass, LIST_STEP, listIndent } from '../paragraphStyle.ts';
import { type Editing, useFieldText } from './pageEditing.ts';

function Paragraph({ field, number, ...editing }: Editing & { field: EditField; number: number }) {
  const { heading, label, struckOut } = field;
  const size = heading === undefined ? 'leading-[26px]' : headingClass(heading);
  return (
    <div
      className={classes('flex', heading !== undefined && 'mt-2 first:mt-0')}
      style={{ paddingInlineStart: listIndent(field) - (label ? LIST_STEP : 0) || undefined }}
    >
      {label && <span className={classes('min-w-5 shrink-0 py-1 ps-2', size)}>{label}</span>}
      <div className="min-w-0 flex-1">
        <textarea
          {...useFieldText(field, editing)}
          rows={1}
          aria-label={`段落 ${number}`}
          placeholder="输入文字"
          className={classes(
            'block field-sizing-content w-full resize-none rounded-sm px-2 py-1 caret-accent-ink hover:bg-background-secondary data-edited:bg-attention',
            size,
          )}
        />
        {struckOut && (
          <p className="truncate px-2 text-xs text-text-tertiary">
            已划去：<s>{struckOut}</s>
          </p>
        )}
      </div>
    </div>
  );
}

export function ParagraphEditor({ page, ...editing }: Editing & { page: EditPage }) {
  return (
    <DocumentPage className="p-5">
      {page.fields.length === 0 && (
        <p className="p-2 text-text-secondary">此页没有可编辑的文字。</p>
      )}
      <LongList
        items={page.fields}
        batchSize={30}
        itemHeight={60}
        draw={(field, index) => (
          <Paragraph key={field.id} field={field} number={index + 1} {...editing} />
        )}
      />
    </DocumentPage>
  );
}
