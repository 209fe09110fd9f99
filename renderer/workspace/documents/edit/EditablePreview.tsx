import { Pencil } from 'lucide-react';
import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { atFirstUse } from '../../../lib/atFirstUse.tsx';
import { useStore } from '../../../lib/store.ts';
import { explainSystemErrors } from '../../../shell/failures/systemErrors.ts';
import { Button } from '../../../shell/ui/Button.tsx';
import { FileActions } from '../../tabs/FileActions.tsx';
import { editableFilePattern } from './editModel.ts';
import { type DocumentEditorProps, EditSession } from './editSession.ts';

const loadPages = async () => (await import('./EditPages.tsx')).EditPages;
const EditPages = atFirstUse(loadPages);

function useSaveKey(session: EditSession, isOn: boolean): void {
  useEffect(() => {
    if (!isOn) return;
    const save = (event: KeyboardEvent) => {
      const { ctrlKey, metaKey, altKey, key } = event;
      // With Alt it is the key that types a letter of its own on some keyboards.
      if (!(ctrlKey || metaKey) || altKey || key.toLowerCase() !== 's') return;
      event.preventDefault();
      void session.save(false);
    };
    addEventListener('keydown', save, true);
    return () => removeEventListener('keydown', save, true);
  }, [session, isOn]);
}

/** The button or field that had the keyboard goes away with each task: the returned one takes it. */
function useFocusHeir(isEditing: boolean, isBusy: boolean) {
  const heir = useRef<HTMLButtonElement>(null);
  const last = useRef({ isEditing, isBusy });
  useEffect(() => {
    const hasEnded = !isBusy && (last.current.isBusy || last.current.isEditing !== isEditing);
    last.current = { isEditing, isBusy };
    if (hasEnded && document.activeElement === document.body) heir.current?.focus();
  }, [isEditing, isBusy]);
  return heir;
}

interface EditablePreviewProps extends DocumentEditorProps {
  /** Shown while nothing is being edited. */
  children: ReactNode;
}

function Editable({ children, ...tab }: EditablePreviewProps) {
  const [session] = useState(() => new EditSession(tab));
  useLayoutEffect(() => session.follow(tab));
  const { model, isBusy, isDirty, error, note } = useStore(session.state);
  useSaveKey(session, tab.active && !!model);
  const heir = useFocusHeir(!!model, isBusy);
  const cannotSave = isBusy || !isDirty;
  const status = (
    <output className="mr-auto truncate text-xs text-text-secondary">
      {isBusy ? '处理中…' : note || (isDirty ? '未保存' : '')}
    </output>
  );
  const start = () => void Promise.all([session.start(), loadPages()]);

  return (
    <>
      {model ? (
        <div className="flex shrink-0 items-center gap-1.5 pr-3 pb-2 pl-3.5">
          {status}
          <Button
            ref={heir}
            size="xs"
            variant="ghost"
            disabled={isBusy}
            onClick={() => void session.cancel()}
          >
            取消
          </Button>
          <Button
            size="xs"
            variant="outline"
            disabled={cannotSave}
            onClick={() => void session.save(true)}
          >
            另存副本
          </Button>
          <Button
            size="xs"
            title="保存 (Ctrl+S)"
            disabled={cannotSave}
            onClick={() => void session.save(false)}
          >
            保存
          </Button>
        </div>
      ) : (
        <FileActions>
          {status}
          <Button ref={heir} size="xs" variant="outline" disabled={isBusy} onClick={start}>
            <Pencil aria-hidden />
            编辑
          </Button>
        </FileActions>
      )}
      {error && (
        <p role="alert" className="shrink-0 px-3.5 pb-2 text-xs text-text-danger">
          {explainSystemErrors(error)}
        </p>
      )}
      {model ? <EditPages model={model} edits={session.edits} update={session.update} /> : children}
    </>
  );
}

/** Adds "编辑" to the preview of a file whose texts can be changed in place. */
export function EditablePreview(props: EditablePreviewProps) {
  return editableFilePattern.test(props.file.name) ? <Editable {...props} /> : props.children;
}
