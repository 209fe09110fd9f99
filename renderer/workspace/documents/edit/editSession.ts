import type { EditField, Edits } from '../../../../shared/office/edit/editPage.ts';
import { desktopBridge } from '../../../agent/bridge.ts';
import { createStore } from '../../../lib/store.ts';
import { confirmDiscarding } from '../../../shell/dialogs/messageBox.ts';
import { hasCaretInFile } from '../../keepFocus.ts';
import type { EditorProps } from '../../tabs/editorProps.ts';
import { createEditModel, type EditModel } from './editModel.ts';
import { saveErrorText } from './saveErrorText.ts';

interface EditState {
  /** Set while the file is being edited. */
  readonly model?: EditModel | undefined;
  readonly isBusy: boolean;
  readonly isDirty: boolean;
  readonly error: string;
  readonly note: string;
}

export interface DocumentEditorProps extends EditorProps {
  /** Shows the file as it is on the disk by now. */
  readAgain: () => void;
}

/** The editing of one tab's file. No failure ever costs the edits. */
export class EditSession {
  readonly state = createStore<EditState>({ isBusy: false, isDirty: false, error: '', note: '' });
  /** Kept apart from the state, so that a key draws only its own field again. */
  readonly edits = createStore<Edits>(new Map());
  #tab: DocumentEditorProps;
  #isAsking = false;

  constructor(tab: DocumentEditorProps) {
    this.#tab = tab;
  }

  follow(tab: DocumentEditorProps): void {
    const isChanged = tab.file !== this.#tab.file;
    this.#tab = tab;
    const { model, isDirty } = this.state.get();
    // What would be typed into the old text could not be saved over the new one.
    if (isChanged && model && !isDirty) void this.#renew(tab.file);
  }

  /** Nothing is locked meanwhile, and whoever begins to type keeps the old text. */
  async #renew(file: File): Promise<void> {
    const model = await createEditModel(file).catch(() => undefined);
    while (hasCaretInFile()) {
      const left = Promise.withResolvers<void>();
      addEventListener('focusout', () => setTimeout(left.resolve), { once: true });
      await left.promise;
    }
    const { model: shown, isBusy, isDirty } = this.state.get();
    if (model && shown && !isBusy && !isDirty && file === this.#tab.file) this.#change({ model });
  }

  #change(change: Partial<EditState>): void {
    const state = { ...this.state.get(), ...change, isDirty: this.edits.get().size > 0 };
    this.state.set(state);
    this.#tab.status(state.isDirty, state.isBusy);
  }

  async #runTask(task: () => Promise<void>): Promise<void> {
    if (this.state.get().isBusy) return;
    this.#change({ isBusy: true, error: '', note: '' });
    try {
      await task();
      this.#change({ isBusy: false });
    } catch (error) {
      this.#change({ isBusy: false, error: saveErrorText(error) });
    }
  }

  #leave(note: string): void {
    this.edits.set(new Map());
    this.#change({ model: undefined, error: '', note });
  }

  start(): Promise<void> {
    return this.#runTask(async () =>
      this.#change({ model: await createEditModel(this.#tab.file) }),
    );
  }

  readonly update = (field: EditField, text: string): void => {
    const { isBusy, isDirty, error, note } = this.state.get();
    if (isBusy || field.locked) return;
    const edits = new Map(this.edits.get());
    if (text === field.value) edits.delete(field.id);
    else edits.set(field.id, text);
    this.edits.set(edits);
    if (error || note || isDirty !== edits.size > 0) this.#change({ error: '', note: '' });
  };

  async cancel(): Promise<void> {
    if (this.#isAsking) return;
    this.#isAsking = true;
    const isConfirmed = !this.state.get().isDirty || (await confirmDiscarding());
    this.#isAsking = false;
    if (!isConfirmed || this.state.get().isBusy) return;
    this.#leave('');
    // While there were edits, nothing that a run has made of the file was shown.
    this.#tab.readAgain();
  }

  /** After a copy the file itself is as it was, so the edits remain unsaved. */
  async save(copy: boolean): Promise<void> {
    const { model, isDirty } = this.state.get();
    if (!model || !isDirty || this.#isAsking) return;
    const { file, source, project, onSaved } = this.#tab;
    const { name, type } = file;
    await this.#runTask(async () => {
      const bytes = await model.encode(this.edits.get());
      const request = { bytes, digest: model.digest, name, project, copy };
      const answer = await desktopBridge.saveDocument(request, source);
      if (answer === 'copy') this.#change({ note: '已另存副本，原文件未变' });
      if (answer !== 'saved') return;
      onSaved(new File([bytes], name, { type }));
      this.#leave('已保存');
    });
  }
}
