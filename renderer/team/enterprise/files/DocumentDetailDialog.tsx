/*
 * Loads one document's text, shows it, and lets a permitted user edit title, source and text in
 * the same dialog. Two copies are kept: the one last read, which stays as the baseline, and the
 * draft bound to the fields. Their difference decides whether there are unsaved edits, whether
 * closing involves the unsaved-edits check, and whether saving is possible. Saving runs the draft
 * through trimEdit and hands the result to onSave; closing after a success is left to the caller,
 * as nothing here does it.
 */
import { Pencil, RotateCcw } from 'lucide-react';
import { useEffect, useState } from 'react';
import {
  type EnterpriseDocument,
  type EnterpriseDocumentText,
  knowledgeTextLimit,
  readEnterpriseDocumentText,
} from '../../../../shared/enterprise.ts';
import { DialogFrame } from '../../../shell/ui/DialogFrame.tsx';
import { closeLibraryForm, useLibraryEdits } from '../../../shell/navigation/unsavedEdits.ts';
import { Button } from '../../../shell/ui/Button.tsx';
import { Field } from '../../../shell/ui/Field.tsx';
import { Input } from '../../../shell/ui/Input.tsx';
import { Spinner } from '../../../shell/ui/Spinner.tsx';
import type { WorkbenchRequester } from '../../../shell/workbenchRequest.ts';
import { ErrorLine } from '../../../shell/ui/ErrorLine.tsx';
import { LongTextField } from '../../../shell/ui/LongTextField.tsx';
import { Form } from '../../../shell/ui/Form.tsx';
import { describeError } from '../knowledgeScreen.ts';

/** What an edit sends: the text only when it has changed. */
type DocumentEdit = Omit<EnterpriseDocumentText, 'text'> & {
  readonly projectId: string;
  readonly documentId: string;
  /**
   * Absent, and not empty, when the text was left alone.
   */
  readonly text?: string;
};

interface DocumentDetailDialogProps {
  document: EnterpriseDocument;
  projectId: string;
  /** The enterprise and its project. */
  location: string;
  /**
   * Controls both the edit button and whether startsEditing has any effect.
   */
  canEdit: boolean;
  startsEditing: boolean;
  request: WorkbenchRequester;
  onClose: () => void;
  /** Fails when the edit was refused; the dialog then goes on. */
  onSave: (edit: DocumentEdit) => Promise<void>;
}

/**
 * Compares just the three editable fields; the revision is not something the user can change.
 */
const isSame = (one: EnterpriseDocumentText, other: EnterpriseDocumentText) =>
  one.title === other.title && one.source === other.source && one.text === other.text;

/** Fails for what cannot be saved. An unchanged text may be longer than a new one. */
function trimEdit(read: EnterpriseDocumentText, edited: EnterpriseDocumentText) {
  // Taken from the copy that was read, so the edit names the revision it is based on.
  const { revision } = read;
  const title = edited.title.trim();
  const source = edited.source.trim();
  // Unlike title and source, the text is sent exactly as typed. The trim in the check below only
  // finds out whether it is blank.
  const { text } = edited;
  const isTextChanged = text !== read.text;
  if (!title || (isTextChanged && (!text.trim() || text.length > knowledgeTextLimit))) {
    throw new Error('请填写标题及正文。编辑后的正文最多 24,000 字符。');
  }
  // The spread leaves the text key out altogether when nothing changed in it. Correcting a title
  // thus sends revision, title and source alone.
  return { revision, title, source, ...(isTextChanged ? { text } : {}) };
}

/** A document's text, which whoever may write to the project can change. */
export function DocumentDetailDialog({
  document,
  projectId,
  location,
  canEdit,
  startsEditing,
  request,
  onClose,
  onSave,
}: DocumentDetailDialogProps) {
  const documentId = document.id;
  // Read on the first render only; later changes to either prop do not switch the mode of an open
  // dialog.
  const [isEditing, setEditing] = useState(canEdit && startsEditing);
  const [read, setRead] = useState<EnterpriseDocumentText>();
  const [edited, setEdited] = useState<EnterpriseDocumentText>();
  const [error, setError] = useState('');
  // The number itself means nothing. Raising it is how the retry button makes the effect below run
  // again.
  const [reading, setReading] = useState(1);
  const [isSaving, setSaving] = useState(false);
  // False until the text has arrived, since both copies are set together; from then on undoing
  // every edit by hand makes it false again.
  const isChanged = read !== undefined && edited !== undefined && !isSame(read, edited);
  // Registers the unsaved state for the whole library, which closeLibraryForm relies on when the
  // dialog is closed.
  useLibraryEdits(isChanged);

  useEffect(() => {
    // One flag for each run of the effect. After the dialog moves to another document or closes,
    // the cleanup turns it off, and a late answer can neither replace the newer text nor set an
    // error.
    let isWanted = true;
    const take = (text: EnterpriseDocumentText) => {
      if (!isWanted) return;
      setRead(text);
      setEdited(text);
    };
    // The failure handler sits behind readEnterpriseDocumentText, so a refused request and an
    // answer that cannot be read both end up as the same kind of error text.
    request('document', { projectId, documentId })
      .then(readEnterpriseDocumentText)
      .then(take, (failure: unknown) => isWanted && setError(describeError(failure)));
    return () => {
      isWanted = false;
    };
  }, [request, projectId, documentId, reading]);

  async function save(): Promise<void> {
    // Stops a second submit while one is running. A true isChanged also means that both copies
    // exist, which trimEdit needs.
    if (isSaving || !isChanged) return;
    setSaving(true);
    setError('');
    try {
      // trimEdit is called inside the try so that its own complaint, such as a missing title,
      // reaches the error line just like a refusal from onSave.
      await onSave({ projectId, documentId, ...trimEdit(read, edited) });
    } catch (failure) {
      // The draft is left as it is, so the user can correct it and submit again.
      setError(describeError(failure));
    } finally {
      setSaving(false);
    }
  }

  return (
    <DialogFrame
      title={isEditing ? '编辑资料' : document.title}
      busy={isSaving}
      holdsInput={isChanged}
      className="sm:max-w-2xl"
      onClose={() => void closeLibraryForm(onClose)}
    >
      <dl className="grid grid-cols-[auto_1fr] gap-x-3 gap-y-0.5 text-xs wrap-anywhere">
        <Fact name="项目" value={location} />
        <Fact name="来源" value={document.source || '文本资料'} />
        <Fact name="上传人" value={document.uploadedBy || '未记录'} />
      </dl>

      {!edited && !error && (
        <output className="flex items-center gap-2 text-text-secondary">
          <Spinner />
          正在读取正文…
        </output>
      )}
      {!edited && error && (
        <>
          <ErrorLine text={error} />
          <Button
            variant="outline"
            size="sm"
            className="self-start"
            onClick={() => {
              // Both calls are needed: the spinner shows only while there is no error, and the new
              // number starts the request.
              setError('');
              setReading(reading + 1);
            }}
          >
            <RotateCcw aria-hidden />
            重新读取
          </Button>
        </>
      )}

      {edited && !isEditing && (
        <>
          <div className="flex min-h-7 items-center justify-between">
            <h3 className="font-semibold">知识库正文</h3>
            {canEdit && (
              <Button variant="outline" size="sm" onClick={() => setEditing(true)}>
                <Pencil aria-hidden />
                编辑资料
              </Button>
            )}
          </div>
          <p className="text-md leading-7 wrap-anywhere whitespace-pre-wrap">{edited.text}</p>
        </>
      )}

      {edited && isEditing && (
        <Form className="grid gap-3" onSubmit={() => void save()}>
          <fieldset disabled={isSaving} className="grid min-w-0 gap-3">
            <Field label="资料标题">
              <Input
                // oxlint-disable-next-line jsx-a11y/no-autofocus -- the text comes after the dialog
                autoFocus
                required
                maxLength={200}
                value={edited.title}
                onChange={({ target }) => setEdited({ ...edited, title: target.value })}
              />
            </Field>
            <Field label="资料来源">
              <Input
                maxLength={1_000}
                value={edited.source}
                onChange={({ target }) => setEdited({ ...edited, source: target.value })}
              />
            </Field>
            <LongTextField
              label="知识库正文"
              rows={10}
              value={edited.text}
              onChange={({ target }) => setEdited({ ...edited, text: target.value })}
            />
          </fieldset>
          <ErrorLine text={error} />
          <div className="flex items-center justify-between gap-3">
            <p className="text-xs text-text-tertiary">保存后会重新索引修改过的内容。</p>
            <Button type="submit" disabled={isSaving || !isChanged}>
              {isSaving && <Spinner />}
              {isSaving ? '正在保存…' : '保存修改'}
            </Button>
          </div>
        </Form>
      )}
    </DialogFrame>
  );
}

/**
 * Returns a fragment because the surrounding dl is a two-column grid: a wrapping element would put
 * name and value into a single cell.
 */
function Fact({ name, value }: { name: string; value: string }) {
  return (
    <>
      <dt className="text-text-tertiary">{name}</dt>
      <dd>{value}</dd>
    </>
  );
}
