/*
 * Keeps one file open in a Monaco editor, compares its text with the last saved one, saves it,
 * quotes the selection and marks issues. Events of the editor and results of these actions go into
 * the store that the caller passes in. A save locks the editor, sends the bytes with the digest of
 * the baseline, and moves the baseline only when the file itself was written. Work that waits must
 * ask whether the model still exists before touching it again, since the session can be disposed
 * meanwhile.
 */
import { editorOptions, editorThemeFor } from './editorSetup.ts';
import { editor, type IRange, MarkerSeverity, Range } from 'monaco-editor/editor';
import type { LanguagePackIssue, SaveDocumentRequest } from '../../../shared/files.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { sha256Hex } from '../../lib/sha256.ts';
import { createStore, type Store } from '../../lib/store.ts';
import { type CodeText, formatCodeQuote, languageForFileName } from './codeText.ts';

/**
 * Counted in UTF-16 units after line ends have become single characters.
 */
const MAX_QUOTE_LENGTH = 12_000;
/**
 * Marks are set and cleared under this name, so those of other owners on the same model stay.
 */
const MARKER_OWNER = 'syntax-check';

export interface Note {
  readonly text: string;
  readonly isAlert?: boolean;
}

interface CodeState {
  readonly dirty: boolean;
  readonly busy: boolean;
  readonly hasSelection: boolean;
  readonly note?: Note | undefined;
}

export const createCodeState = () =>
  createStore<CodeState>({ dirty: false, busy: false, hasSelection: false });

/** What the file on the disk holds, as far as is known here. */
interface Baseline {
  /**
   * After a save this covers the written bytes, byte order marks included, whereas `text` is the
   * model's plain value. The two are replaced together.
   */
  readonly digest: string;
  readonly text: string;
}

interface SaveTarget {
  readonly project: SaveDocumentRequest['project'];
  readonly source: File | undefined;
  readonly onSaved: (file: File) => void;
}

/**
 * The kind of failure is recognised only by the wording of the error, so this phrase has to match
 * the one in the message.
 */
function describeSaveFailure(error: unknown): Note {
  const text = String(error).includes('已被修改')
    ? '磁盘文件有改动，未覆盖。请复制编辑内容后重新读取。'
    : '保存失败，请检查文件权限。';
  return { text, isAlert: true };
}

/** One file in its editor. */
export class CodeSession {
  readonly #state: Store<CodeState>;
  readonly #file: File;
  readonly #hasByteOrderMark: boolean;
  readonly #model: editor.ITextModel;
  readonly #view: editor.IStandaloneCodeEditor;
  #baseline: Baseline;

  constructor(surface: HTMLElement, file: File, code: CodeText, state: Store<CodeState>) {
    this.#state = state;
    this.#file = file;
    this.#hasByteOrderMark = code.hasByteOrderMark;
    const model = editor.createModel(code.text, languageForFileName(file.name));
    this.#model = model;
    // Read back from the model, which may unify line ends. Compared with `code.text`, an untouched
    // file could count as changed.
    this.#baseline = { digest: code.digest, text: model.getValue() };
    this.#view = editor.create(surface, {
      ...editorOptions,
      model,
      theme: editorThemeFor(surface),
      readOnly: code.hasMixedLineEnds,
      ariaLabel: file.name,
    });
    if (code.hasMixedLineEnds) this.note({ text: '换行格式不统一，已只读打开。' });
    // Marks and notes describe the text before the change, so both go at each edit.
    model.onDidChangeContent(() => {
      editor.setModelMarkers(model, MARKER_OWNER, []);
      this.#change({ dirty: this.#differs(), note: undefined });
    });
    this.#view.onDidChangeCursorSelection(({ selection }) =>
      this.#change({ hasSelection: !selection.isEmpty() }),
    );
  }

  #change(change: Partial<CodeState>): void {
    const last = this.#state.get();
    // Writes that change nothing are dropped: a further key in a text that is already dirty and
    // has no note does not call the subscribers. Notes are compared by identity, so a new one with
    // equal text still counts.
    const isNew = Object.entries(change).some(([name, value]) => Reflect.get(last, name) !== value);
    if (isNew) this.#state.set({ ...last, ...change });
  }

  /** Most keys change the length, and then the text need not be put together. */
  #differs(): boolean {
    // With `ab` as the baseline, `1ab` differs by its length alone; `2b` has the same length, so
    // the whole texts are compared.
    const { text } = this.#baseline;
    return this.#model.getValueLength() !== text.length || this.#model.getValue() !== text;
  }

  note(note: Note): void {
    this.#change({ note });
  }

  /** The text, and the question whether it is still that of the editor. */
  snapshot(): { text: string; isCurrent: () => boolean } {
    const model = this.#model;
    // The version grows with each change, undo included. A text that was changed and then restored
    // is therefore no longer current.
    const version = model.getVersionId();
    const isCurrent = () => !model.isDisposed() && model.getVersionId() === version;
    return { text: model.getValue(), isCurrent };
  }

  #rangeOf({ offset, length }: LanguagePackIssue): IRange {
    const model = this.#model;
    // Offsets count from zero, positions from one: offset 0 with length 1 on the first line
    // becomes columns 1 to 2.
    return Range.fromPositions(model.getPositionAt(offset), model.getPositionAt(offset + length));
  }

  /** Replaces the marks and goes to the first; answers its line. */
  mark(issues: readonly LanguagePackIssue[], source: string): number | undefined {
    // An empty list clears the marks, moves nothing and answers undefined. The first mark is the
    // first in the given order, which need not be the topmost.
    const markers = issues.map((issue) => ({
      ...this.#rangeOf(issue),
      severity: issue.warning ? MarkerSeverity.Warning : MarkerSeverity.Error,
      message: issue.message,
      source,
    }));
    editor.setModelMarkers(this.#model, MARKER_OWNER, markers);
    const [first] = markers;
    if (first) this.#view.revealRangeInCenter(first);
    return first?.startLineNumber;
  }

  quoteSelection(path: string, quote: (text: string) => void): void {
    const selection = this.#view.getSelection();
    if (!selection || selection.isEmpty()) return;
    // Plain line ends make the length and the quotation independent of those in the file.
    const text = this.#model.getValueInRange(selection, editor.EndOfLinePreference.LF);
    if (text.length > MAX_QUOTE_LENGTH) {
      return this.note({ text: '请选取 12,000 个字符以内的代码', isAlert: true });
    }
    const lastLine = selection.endLineNumber - (selection.endColumn === 1 ? 1 : 0);
    quote(formatCodeQuote(path, selection.startLineNumber, lastLine, text));
    this.note({ text: '已引用到输入框' });
  }

  async save(target: SaveTarget): Promise<void> {
    const { dirty, busy } = this.#state.get();
    if (!dirty || busy) return;
    // Read before the wait, during which the focus may move.
    const hadFocus = this.#view.hasTextFocus();
    // No edit may come between reading the text and making it the baseline.
    this.#view.updateOptions({ readOnly: true });
    this.#change({ busy: true, note: undefined });
    // A failure becomes a note like any other outcome, so the lines that unlock the editor and end
    // `busy` still run.
    const outcome = await this.#write(target).catch((error: unknown) => ({
      note: describeSaveFailure(error),
    }));
    // The tab may have been closed during the write; there is no editor left to unlock then.
    if (this.#model.isDisposed()) return;
    this.#view.updateOptions({ readOnly: false });
    // Ends the current undo step, so that one undo does not take back typing from both before and
    // after the save.
    this.#model.pushStackElement();
    if (hadFocus) this.#takeFocusBack();
    // Dirty is worked out anew, because the baseline has moved only if the file was written.
    // Setting it together with `busy` spares subscribers a state in between.
    this.#change({ ...outcome, dirty: this.#differs(), busy: false });
  }

  async #write({ project, source, onSaved }: SaveTarget): Promise<{ note?: Note }> {
    const { name, type } = this.#file;
    const text = this.#model.getValue();
    // A second mark at the start was text to the decoder, but is kept apart by the component.
    const whole = this.#model.getValue(editor.EndOfLinePreference.TextDefined, true);
    // Puts back the mark that was taken off at loading. In a file with two marks, `whole` brings
    // the second and this adds the first.
    const bytes = new TextEncoder().encode(this.#hasByteOrderMark ? `\uFEFF${whole}` : whole);
    const digest = await sha256Hex(bytes);
    // The digest sent is that of the content the edits started from, not of the new bytes.
    const request = { name, project, bytes, digest: this.#baseline.digest, copy: false };
    const result = await desktopBridge.saveDocument(request, source);
    // Without a note the status line falls back to the one for unsaved text, as the baseline is
    // unchanged.
    if (result === 'cancelled') return {};
    if (result === 'copy') return { note: { text: '已另存副本' } };
    // Set only after the bridge has answered, and before `onSaved`, so the owner hears of the new
    // file when the session already counts it as saved.
    this.#baseline = { digest, text };
    onSaved(new File([bytes], name, { type }));
    return { note: { text: '已保存' } };
  }

  #takeFocusBack(): void {
    const surface = this.#view.getContainerDomNode();
    const focused = document.activeElement;
    // Focus on the body means that no other element holds it. If the user has moved to a field
    // elsewhere, it stays there.
    const isUnclaimed = focused === document.body || surface.contains(focused);
    // A hidden surface has no width, and focus should not go to an editor that is not shown.
    if (isUnclaimed && surface.offsetWidth > 0) this.#view.focus();
  }

  dispose(): void {
    // The view goes first, so it never shows a disposed model. The model was created separately
    // and is not freed with the view.
    this.#view.dispose();
    this.#model.dispose();
  }
}
