/*
 * Edits the project's .nimbrelhints file in a dialog. useHintsFile reads and writes it through the
 * desktop bridge and keeps the edited text beside the last stored text; HintsFileEditor draws that
 * state and reports a difference between the two as unsaved edits. When a directory is given,
 * there is no file state until a read succeeds, and until then the editor is read-only and Save is
 * disabled.
 */
import { Check } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { desktopBridge } from '../../agent/bridge.ts';
import { ExternalLink } from '../../models/providers/SetupSteps.tsx';
import { type MessageDescriptor, useIntl } from '../../shell/i18n.ts';
import { isPublished, projectLinks } from '../../shell/projectLinks.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { closeForm, useFormEdits } from '../../shell/navigation/unsavedEdits.ts';
import { DialogFooter } from '../../shell/ui/Dialog.tsx';
import { DialogFrame } from '../../shell/ui/DialogFrame.tsx';
import { Textarea } from '../../shell/ui/Input.tsx';
import { hintsMessages as texts } from './hintsMessages.ts';

const SAVED_NOTE_MS = 3_000;
/**
 * Names this form for both useFormEdits and closeForm, so the edits reported by one are those the
 * other asks about.
 */
const HINTS = 'hints';

function useHintsFile(directory: string) {
  // Missing until the file has been read: there is nothing to save in its place.
  const [file, setFile] = useState(
    directory ? undefined : { text: '', stored: '', isFound: false },
  );
  // Holds either error text from the bridge or a message descriptor, which is formatted only when
  // the alert is drawn.
  const [failure, setFailure] = useState<string | MessageDescriptor>();
  const [saving, setSaving] = useState<'running' | 'done'>();

  useEffect(() => {
    // Without a directory nothing is read; the state already starts as an empty file that was not
    // found.
    if (!directory) return;
    // A read can fail in two ways: it resolves with an error, or it rejects. Both leave file
    // undefined, which hides the textarea and keeps Save disabled, so content that was not read
    // can't be overwritten.
    desktopBridge.readNimbrelhints().then(
      ({ file: text, found, error }) =>
        error ? setFailure(error) : setFile((now) => now ?? { text, stored: text, isFound: found }),
      (error: unknown) => {
        console.error('Error fetching .nimbrelhints file:', error);
        setFailure(texts.failedToAccess);
      },
    );
  }, [directory]);

  useEffect(() => {
    if (saving !== 'done') return undefined;
    const timer = setTimeout(() => setSaving(undefined), SAVED_NOTE_MS);
    // Cancels the timer when saving changes or the dialog unmounts, so the timer of one save can't
    // wipe the state of the next.
    return () => clearTimeout(timer);
  }, [saving]);

  async function save(text: string): Promise<void> {
    setSaving('running');
    try {
      const isWritten = await desktopBridge.writeNimbrelhints(text);
      // Turns a false result into an error, so that both kinds of failed write take the same path.
      if (!isWritten) throw new Error('Unable to save .nimbrelhints');
      // Records the text that was written, not the text now in the editor. If 'ab' is being saved
      // while the user types on to 'abc', stored becomes 'ab', the two differ and the form still
      // counts as edited.
      setFile((now) => now && { ...now, stored: text, isFound: true });
      setFailure(undefined);
      setSaving('done');
    } catch (error) {
      console.error('Error writing .nimbrelhints file:', error);
      // file is left alone, so the typed text stays in the editor below the alert and can be saved
      // again.
      setFailure(texts.failedToSave);
      setSaving(undefined);
    }
  }

  // Does nothing while file is undefined, so typing can't create a state ahead of the read.
  const edit = (text: string) => setFile((now) => now && { ...now, text });
  return { file, failure, saving, edit, save };
}

interface HintsFileEditorProps {
  directory: string;
  onClose: () => void;
}

/** The notes that the agent reads whenever it works in this window's folder. */
export function HintsFileEditor({ directory, onClose }: HintsFileEditorProps) {
  const { formatMessage } = useIntl();
  const { file, failure, saving, edit, save } = useHintsFile(directory);
  const editor = useRef<HTMLTextAreaElement>(null);
  const filePath = `${directory}/.nimbrelhints`;
  // Compares the texts instead of noting keystrokes, so a change that is typed and then undone
  // counts as no edit.
  useFormEdits(HINTS, file !== undefined && file.text !== file.stored);
  const close = () => void closeForm(HINTS, onClose);
  return (
    <DialogFrame
      title={formatMessage(texts.dialogTitle)}
      description={formatMessage(texts.dialogDescription)}
      initialFocus={editor}
      className="sm:max-w-2xl"
      holdsInput
      onClose={close}
    >
      <Help />
      {failure ? (
        <p role="alert" className="text-text-danger">
          {formatMessage(texts.errorReading, {
            error: typeof failure === 'string' ? failure : formatMessage(failure),
          })}
        </p>
      ) : (
        <p className="flex min-h-5 gap-1.5 wrap-anywhere">
          {file?.isFound && (
            <Check aria-hidden className="mt-0.5 size-4 shrink-0 text-text-success" />
          )}
          {file && formatMessage(file.isFound ? texts.fileFound : texts.fileCreating, { filePath })}
        </p>
      )}
      {(file ?? !failure) && (
        <Textarea
          ref={editor}
          aria-label=".nimbrelhints"
          className="-mt-2 h-64 resize-none font-mono text-sm"
          spellCheck={false}
          placeholder={formatMessage(texts.placeholder)}
          readOnly={!file}
          value={file?.text ?? ''}
          onChange={({ target }) => edit(target.value)}
        />
      )}
      <DialogFooter className="items-center">
        <output className="mr-auto flex items-center gap-1.5 text-text-success">
          {saving === 'done' && (
            <>
              <Check aria-hidden className="size-4" />
              {formatMessage(texts.savedSuccessfully)}
            </>
          )}
        </output>
        <Button variant="outline" onClick={close}>
          {formatMessage(texts.close)}
        </Button>
        <Button
          disabled={!file || saving === 'running'}
          onClick={() => file && void save(file.text)}
        >
          {formatMessage(saving === 'running' ? texts.saving : texts.save)}
        </Button>
      </DialogFooter>
    </DialogFrame>
  );
}

function Help() {
  const { formatMessage } = useIntl();
  const bold = <b key="bold">{formatMessage(texts.developer)}</b>;
  const link = (
    <ExternalLink key="link" url={projectLinks.hints}>
      {formatMessage(texts.helpTextLink)}
    </ExternalLink>
  );
  return (
    <div className="grid gap-1 rounded-md bg-background-secondary px-3 py-2 text-xs text-text-secondary">
      <p>{formatMessage(texts.helpText1)}</p>
      <p>{formatMessage(texts.helpText2, { bold })}</p>
      {isPublished(projectLinks.hints) && <p>{formatMessage(texts.helpText3, { link })}</p>}
    </div>
  );
}
