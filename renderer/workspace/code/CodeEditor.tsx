/*
 * Loads a code file and shows it in an editor, with a toolbar above and a line for its state
 * below. `CodeEditor` reads the file and, unless that fails or is refused, passes the text to
 * `OpenEditor`, which creates a `CodeSession` on the surface element. The session writes to a
 * store from which the component draws, and a subscription hands dirty and busy on to the owner.
 * Keys and buttons change the file only through the session.
 */
import { TextQuote } from 'lucide-react';
import {
  type KeyboardEvent,
  type MouseEvent,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
} from 'react';
import { codeLanguageForPath } from '../../../shared/codeLanguages.ts';
import { useStore } from '../../lib/store.ts';
import { useLoaded } from '../../lib/useLoaded.ts';
import { classes } from '../../shell/classes.ts';
import { Button } from '../../shell/ui/Button.tsx';
import type { CodeEditorProps } from '../bodies.tsx';
import { TabNote } from '../tabs/TabNote.tsx';
import { CodeSession, createCodeState } from './codeSession.ts';
import { type CodeText, loadCode } from './codeText.ts';
import { EditorSurface } from './EditorSurface.tsx';
import { SyntaxCheckControl } from './SyntaxCheckControl.tsx';

/**
 * Lowercasing covers Caps Lock, which turns the key into `S`. Refusing Alt also keeps out AltGr,
 * which some systems report as Ctrl with Alt.
 */
function isSaveKey({ key, ctrlKey, metaKey, shiftKey, altKey }: KeyboardEvent): boolean {
  return key.toLowerCase() === 's' && (ctrlKey || metaKey) && !shiftKey && !altKey;
}

/** The caret stays in the text while a button is pressed with the mouse. */
const keepFocus = (event: MouseEvent) => event.preventDefault();

function OpenEditor({ code, ...props }: CodeEditorProps & { code: CodeText }) {
  const { file, path, quote, status } = props;
  const surface = useRef<HTMLDivElement>(null);
  // Made here and not by the session, so the first drawing has values to read; the session exists
  // only after the effect has run.
  const [state] = useState(createCodeState);
  const [session, setSession] = useState<CodeSession>();
  const { dirty, busy, hasSelection, note } = useStore(state);
  // Always calls the latest `status` without being a dependency. As one, a new callback would
  // rerun the effect below, and that disposes the editor with its edits.
  const report = useEffectEvent(status);

  useEffect(() => {
    if (!surface.current) return;
    // This reports at once: the tab may be replaced or closed before the next drawing.
    const stopReporting = state.subscribe(() => report(state.get().dirty, state.get().busy));
    // Comes after the subscription, because the constructor may already write to the state.
    const opened = new CodeSession(surface.current, file, code, state);
    setSession(opened);
    return () => {
      stopReporting();
      opened.dispose();
    };
  }, [file, code, state]);

  // The current props serve as the save target, so `project`, `source` and `onSaved` are those of
  // the latest render. Before the session exists this does nothing.
  const save = () => void session?.save(props);
  function saveByKey(event: KeyboardEvent) {
    if (!isSaveKey(event)) return;
    // The handler runs in the capture phase, before the editor sees the key. The key is taken even
    // when there is nothing to save, so the browser's own save dialog stays away.
    event.preventDefault();
    event.stopPropagation();
    save();
  }

  // A note takes precedence in the status line; without one, dirty text shows as unsaved.
  // Disabling the save button does not stop the key, which is why the session tests dirty and busy
  // again.
  return (
    <div
      onKeyDownCapture={saveByKey}
      className="mx-3 mt-px mb-3 flex min-h-0 flex-1 flex-col rounded-[8px] bg-background-primary ring-1 ring-border-primary"
    >
      <div
        role="presentation"
        className="flex h-9 shrink-0 items-center gap-1 border-b px-1.5"
        onMouseDown={keepFocus}
      >
        {session && <SyntaxCheckControl name={file.name} session={session} />}
        <span className="flex-1" />
        {quote && (
          <Button
            size="xs"
            variant="ghost"
            title="仅引用选中的代码"
            disabled={!hasSelection}
            onClick={() => session?.quoteSelection(path, quote)}
          >
            <TextQuote aria-hidden />
            引用选区
          </Button>
        )}
        <Button size="xs" title="保存 (Ctrl+S)" disabled={!dirty || busy} onClick={save}>
          保存
        </Button>
      </div>
      <EditorSurface ref={surface} />
      <div className="flex shrink-0 gap-3 border-t px-3 py-1 text-xs">
        <span className="shrink-0 text-text-tertiary">
          {codeLanguageForPath(file.name).toUpperCase()}
        </span>
        <output
          title={note?.text}
          className={classes(
            'line-clamp-3 min-w-0',
            note?.isAlert ? 'text-text-danger' : 'text-text-secondary',
          )}
        >
          {note?.text ?? (dirty && '未保存')}
        </output>
      </div>
    </div>
  );
}

/** Edits the file that it was first given: a later one is only what it has saved itself. */
export function CodeEditor(props: CodeEditorProps) {
  // Following the prop would load the file anew after a save that hands back a new `File`, and so
  // replace the editor along with its undo history and caret.
  const [file] = useState(props.file);
  const { value, hasFailed } = useLoaded(file, loadCode);
  if (hasFailed) return <TabNote isAlert>无法读取该文件</TabNote>;
  if (!value) return <TabNote>正在加载代码编辑器…</TabNote>;
  if ('refusal' in value) return <TabNote isAlert>{value.refusal}</TabNote>;
  return <OpenEditor {...props} file={file} code={value} />;
}
