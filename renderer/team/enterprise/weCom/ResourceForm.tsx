/*
 * Asks for the ids of an online document or of a sheet and passes them to the reader. The inputs
 * are uncontrolled: their values stay in the DOM until the form is sent, when `submit` collects
 * them by name. What comes back appears through the reader's store and not here.
 */
import { useStore } from '../../../lib/store.ts';
import { closeLibraryForm } from '../../../shell/navigation/unsavedEdits.ts';
import { Button } from '../../../shell/ui/Button.tsx';
import { Field } from '../../../shell/ui/Field.tsx';
import { Form } from '../../../shell/ui/Form.tsx';
import { Input } from '../../../shell/ui/Input.tsx';
import type { WeComConnection, WeComReader, WeComResourceKind } from './weComReader.ts';

interface ResourceFormProps {
  /**
   * The drive has its own browser, so the type keeps it out of this form.
   */
  kind: Exclude<WeComResourceKind, 'drive'>;
  reader: WeComReader;
  connection: WeComConnection;
}

/** Names a document or a sheet by its ids. */
export function ResourceForm({ kind, reader, connection }: ResourceFormProps) {
  const busy = useStore(reader.actions.isBusy);

  function submit(form: HTMLFormElement): void {
    const fields = new FormData(form);
    // A field that isn't rendered gives null, which becomes an empty text like a blank one.
    const read = (name: string) => {
      const typed = fields.get(name);
      return typeof typed === 'string' ? typed.trim() : '';
    };
    // A document has no offset field, and `Number('')` is 0, so it is read from the start with an
    // empty sheet id. A typed 50 starts at offset 50.
    const start = Number(read('start'));
    const [doc, sheet] = [read('doc'), read('sheet')];
    void closeLibraryForm(() => void reader.readWeComDocument(connection, doc, sheet, start));
  }

  return (
    <Form className="grid gap-3" onSubmit={submit}>
      <p className="text-xs text-pretty text-text-secondary">
        可读取该应用获准访问的文档或子表。应用权限请在企业微信管理后台的文档 API 中配置。
      </p>
      <div className="grid gap-3 @lg:grid-cols-3">
        <Field label="文档 ID">
          <Input name="doc" required maxLength={256} disabled={busy} />
        </Field>
        {kind === 'sheet' && (
          <>
            <Field label="智能表格子表 ID">
              <Input name="sheet" required maxLength={256} disabled={busy} />
            </Field>
            <Field label="记录偏移量">
              <Input name="start" type="number" min={0} defaultValue={0} disabled={busy} />
            </Field>
          </>
        )}
      </div>
      <Button type="submit" size="sm" className="justify-self-start" disabled={busy}>
        {kind === 'sheet' ? '读取 50 条表格记录' : '读取在线文档'}
      </Button>
    </Form>
  );
}
