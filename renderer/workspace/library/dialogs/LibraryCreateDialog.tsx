/*
 * Asks for a name and starting content and creates a cloud document, or a link, of the given kind.
 * Input is checked in two stages: simple rules disable the submit button while typing, and
 * readNewDocument does the rest on submit. Its refusals are kept here, whereas the progress and
 * errors of the creation come back through the library's state.
 */
import { useState } from 'react';
import { useStore } from '../../../lib/store.ts';
import { closeLibraryForm, useLibraryEdits } from '../../../shell/navigation/unsavedEdits.ts';
import { Field } from '../../../shell/ui/Field.tsx';
import { Input } from '../../../shell/ui/Input.tsx';
import { LongTextField } from '../../../shell/ui/LongTextField.tsx';
import type { Library } from '../library.ts';
import { createDocument } from '../libraryActions.ts';
import { creationFolder, isBusy } from '../libraryState.ts';
import { FormDialog } from '../../../shell/ui/FormDialog.tsx';
import {
  defaultName,
  type DocumentKind,
  extensionOf,
  isOfficeKind,
  MOST_CONTENT,
  officeDocumentKinds,
  readNewDocument,
} from './newDocument.ts';

/**
 * Limits the typed name alone; the extension is shown beside the field and is not part of it.
 */
const MOST_NAME = 75;

interface LibraryCreateDialogProps {
  library: Library;
  kind: DocumentKind;
}

/**
 * The kind sets the labels, hint and field height. A link must have content, its address, while
 * other kinds may start empty.
 */
export function LibraryCreateDialog({ library, kind }: LibraryCreateDialogProps) {
  const state = useStore(library.state);
  const [name, setName] = useState(() => defaultName(kind));
  const [content, setContent] = useState('');
  const [refusal, setRefusal] = useState('');
  // Only content counts as unsaved work; a changed name does not.
  useLibraryEdits(content !== '');
  const { label, hint } = officeDocumentKinds[kind];
  const isLink = kind === 'link';
  const isTooLong = content.length > MOST_CONTENT;
  // Used for the label of the submit button: "create and edit" needs both an Office kind and a
  // snapshot that reports online editing.
  const opensEditor = isOfficeKind(kind) && state.snapshot?.onlineOffice === true;

  // A refused document never reaches createDocument. The creation is not awaited, so the catch
  // covers only what is thrown at once.
  function submit() {
    try {
      const document = readNewDocument(kind, name, content);
      // The old refusal must go, since it would hide a later error from the library's state.
      setRefusal('');
      void createDocument(library, document);
    } catch (error) {
      setRefusal((error as Error).message);
    }
  }
  return (
    <FormDialog
      title={isLink ? '添加链接' : `新建 ${label}`}
      description={`保存到 ${library.locate(creationFolder(state))}`}
      busy={isBusy(state)}
      error={isTooLong ? '初始内容过长或含有无效字符。' : refusal || state.error}
      submitLabel={opensEditor ? '创建并编辑' : '保存到云端'}
      canSubmit={name.trim() !== '' && !isTooLong && (!isLink || content.trim() !== '')}
      submit={submit}
      close={() => void closeLibraryForm(library.closeDialog)}
    >
      <Field label="文件名">
        <span className="flex items-center gap-2">
          <Input
            maxLength={MOST_NAME}
            autoComplete="off"
            value={name}
            onFocus={(event) => event.target.select()}
            onChange={(event) => setName(event.target.value)}
          />
          <span className="shrink-0 text-text-secondary">.{extensionOf(kind)}</span>
        </span>
      </Field>
      <LongTextField
        label={isLink ? '链接地址' : '初始内容'}
        rows={isLink ? 2 : 6}
        className={isLink ? 'min-h-0' : ''}
        placeholder={isLink ? hint : `${hint}（可留空）`}
        aria-invalid={isTooLong}
        value={content}
        onChange={(event) => setContent(event.target.value)}
      />
    </FormDialog>
  );
}
