/*
 * Lets the user change the text and drop images of a sent message, then hands the result back as
 * an edit in place or as a fork. Text and images are local state seeded from the props, so the
 * message stays as it was until the parent acts on the save. The buttons and the keyboard share
 * one save function, which checks that the session allows the mode and that something is left to
 * send. The editor does not close itself: the parent unmounts it after a save or a cancel.
 */
import { X } from 'lucide-react';
import { type KeyboardEvent, useEffect, useId, useRef, useState } from 'react';
import { useAcpChatSessionSnapshot } from '../../agent/conversation/liveSession.ts';
import type { MessageImage } from '../../agent/message.ts';
import { useIntl } from '../../shell/i18n.ts';
import { messageEditOf, useFormEdits } from '../../shell/navigation/unsavedEdits.ts';
import { isEnter, isEscape } from '../../shell/ui/keys.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Textarea } from '../../shell/ui/Input.tsx';
import { ImagePreview } from './ImagePreview.tsx';
import { detectTextDirection } from '../../shell/texts/textDirection.ts';
import { allowedEditModes, type EditMode } from './userMessage.ts';
import { userMessageMessages as texts } from './userMessageMessages.ts';

interface UserMessageEditorProps {
  sessionId: string;
  messageId: string;
  initialText: string;
  /**
   * The order and identity of these objects must hold while the editor is open, because the React
   * keys below are positions in this list.
   */
  images: readonly MessageImage[];
  onCancel: () => void;
  /**
   * The text is passed on untrimmed; the parent trims it only to compare.
   */
  onSave: (text: string, mode: EditMode, images: readonly MessageImage[]) => void;
}

/** Changes a sent message: here, or in a new session that starts from it. */
export function UserMessageEditor({
  sessionId,
  messageId,
  initialText,
  images,
  onCancel,
  onSave,
}: UserMessageEditorProps) {
  const { formatMessage } = useIntl();
  // The prop counts at mount only, so a later change of it does not overwrite what the user has
  // typed.
  const [text, setText] = useState(initialText);
  const [kept, setKept] = useState(images);
  // Set by a refused save rather than while typing, so a field that was just cleared shows no
  // error yet.
  const [isEmpty, setIsEmpty] = useState(false);
  const field = useRef<HTMLTextAreaElement>(null);
  const errorId = useId();
  // Reports unsaved changes by exact comparison, so even an added trailing space counts here,
  // although saving would treat it as unchanged.
  useFormEdits(
    messageEditOf(sessionId, messageId),
    text !== initialText || kept.length < images.length,
  );
  // Follows the live session, so the buttons switch on and off while the editor is open.
  const allowed = allowedEditModes(useAcpChatSessionSnapshot(sessionId));

  // Runs once after mounting and puts the caret behind the last character. With dependencies on
  // the text it would drag the caret to the end at each keystroke.
  useEffect(() => {
    const length = field.current?.value.length ?? 0;
    field.current?.focus();
    field.current?.setSelectionRange(length, length);
  }, []);

  // The mode is checked here as well as on the buttons, since the keyboard shortcut does not pass
  // through a disabled button. Images alone are enough to save; with neither words nor images the
  // error appears and the parent is not called.
  const save = (mode: EditMode) => {
    if (!allowed[mode]) return;
    if (text.trim() || kept.length > 0) onSave(text, mode, kept);
    else setIsEmpty(true);
  };
  // Ctrl or Cmd with Enter forks and Escape cancels. Other keys return early with their default
  // intact, so a plain Enter still starts a new line.
  const handleKey = (event: KeyboardEvent) => {
    const isFork = isEnter(event) && (event.ctrlKey || event.metaKey);
    if (!isFork && !isEscape(event)) return;
    event.preventDefault();
    // Keeps handlers further up from acting on the same key press.
    event.stopPropagation();
    if (isFork) save('fork');
    else onCancel();
  };
  // Images are keyed by their place in the original list: after the first of three is removed, the
  // others keep keys 1 and 2 and stay mounted. Removal makes a new array, so the list from the
  // props is not touched.
  return (
    <div className="grid w-full gap-2.5 rounded-xl border bg-background-primary p-3">
      <Textarea
        ref={field}
        dir={detectTextDirection(text)}
        value={text}
        placeholder={formatMessage(texts.editPlaceholder)}
        aria-label={formatMessage(texts.editAriaLabel)}
        aria-invalid={isEmpty}
        aria-describedby={isEmpty ? errorId : undefined}
        className="field-sizing-content max-h-[200px] min-h-[120px] resize-none"
        onChange={(event) => {
          // Typing withdraws the error even if the text is still blank; the next save checks
          // again.
          setText(event.target.value);
          setIsEmpty(false);
        }}
        onKeyDown={handleKey}
      />
      {kept.length > 0 && (
        <div className="grid gap-1.5">
          <div className="text-xs text-text-secondary">
            {formatMessage(texts.editImagesHeading)}
          </div>
          <div className="flex flex-wrap gap-2">
            {kept.map((image, index) => (
              <div key={images.indexOf(image)} className="relative">
                <ImagePreview src={`data:${image.mimeType};base64,${image.data}`} />
                <button
                  type="button"
                  aria-label={formatMessage(texts.removeImageFromEdit)}
                  title={formatMessage(texts.removeImageFromEdit)}
                  className="absolute -top-1.5 -right-1.5 grid size-6 place-items-center"
                  onClick={() => setKept(kept.toSpliced(index, 1))}
                >
                  <span className="grid size-4 place-items-center rounded-full bg-background-inverse text-text-inverse">
                    <X aria-hidden className="size-3" />
                  </span>
                </button>
              </div>
            ))}
          </div>
        </div>
      )}
      {isEmpty && (
        <p id={errorId} role="alert" aria-live="polite" className="text-xs text-text-danger">
          {formatMessage(texts.emptyError)}
        </p>
      )}
      <p className="text-xs text-pretty text-text-tertiary">
        {formatMessage(texts.editInPlaceDescription, { b: (words) => <b>{words}</b> })}
      </p>
      <div className="flex flex-wrap justify-end gap-2">
        <Button
          size="sm"
          variant="ghost"
          aria-label={formatMessage(texts.cancelAriaLabel)}
          onClick={onCancel}
        >
          {formatMessage(texts.cancel)}
        </Button>
        <Button
          size="sm"
          variant="outline"
          disabled={!allowed.edit}
          aria-label={formatMessage(texts.editInPlaceAriaLabel)}
          title={formatMessage(texts.editInPlaceTitle)}
          onClick={() => save('edit')}
        >
          {formatMessage(texts.editInPlace)}
        </Button>
        <Button
          size="sm"
          disabled={!allowed.fork}
          aria-label={formatMessage(texts.forkSessionAriaLabel)}
          title={formatMessage(texts.forkSessionTitle)}
          onClick={() => save('fork')}
        >
          {formatMessage(texts.forkSession)}
        </Button>
      </div>
    </div>
  );
}
