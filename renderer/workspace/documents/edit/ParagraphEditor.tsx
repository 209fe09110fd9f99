import type { EditField, EditPage } from '../../../../shared/office/edit/editPage.ts';
import { DocumentPage } from '../../tabs/DocumentPage.tsx';
import { LongList } from '../LongList.tsx';
import { type Editing, useFieldText } from './pageEditing.ts';

function Paragraph({ field, number, ...editing }: Editing & { field: EditField; number: number }) {
  return (
    <textarea
      {...useFieldText(field, editing)}
      rows={1}
      aria-label={`段落 ${number}`}
      placeholder="输入文字"
      className="block field-sizing-content w-full resize-none rounded-sm px-2 py-1 leading-[26px] caret-accent-ink hover:bg-background-secondary data-edited:bg-attention"
    />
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
