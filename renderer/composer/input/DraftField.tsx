import type { ClipboardEvent, ComponentProps, KeyboardEvent } from 'react';
import { isComposing } from '../../shell/ui/keys.ts';
import { useStore } from '../../lib/store.ts';
import { filesFromClipboard } from '../../shell/files/attachmentFiles.ts';
import { ComposerTextarea } from './ComposerTextarea.tsx';
import type { Draft } from './drafts.ts';
import { insertText } from './insertText.ts';
import { markdownOfLinks } from './pastedHtml.ts';

type DraftFieldProps = Omit<ComponentProps<typeof ComposerTextarea>, 'value' | 'onChange'> & {
  draft: Draft;
  onTyping: () => void;
  /** The text has changed and no input method is still at work on it. */
  onEdited?: () => void;
  onFiles: (files: File[]) => void;
  onEnter: () => void;
  /** Answers other keys first; true for one that is done with. */
  answerKey: (event: KeyboardEvent) => boolean;
};

/** The draft in its text box. This alone is drawn anew with every key. */
export function DraftField({
  draft,
  onTyping,
  onEdited,
  onFiles,
  onEnter,
  answerKey,
  readOnly = false,
  ...rest
}: DraftFieldProps) {
  function answerAnyKey(event: KeyboardEvent<HTMLTextAreaElement>): void {
    if (isComposing(event) || answerKey(event)) return;
    if (event.key !== 'Enter' || event.shiftKey) return;
    event.preventDefault();
    if (!event.altKey) return onEnter();
    const field = event.currentTarget;
    field.setSelectionRange(field.value.length, field.value.length);
    insertText(field, '\n');
  }

  function paste(event: ClipboardEvent<HTMLTextAreaElement>): void {
    const files = filesFromClipboard(event.clipboardData);
    const html = files.length > 0 ? '' : event.clipboardData.getData('text/html');
    const markdown = html && markdownOfLinks(html);
    if (files.length === 0 && !markdown) return;
    event.preventDefault();
    if (markdown) insertText(event.currentTarget, markdown);
    else onFiles(files);
  }

  return (
    <ComposerTextarea
      aria-label="消息"
      value={useStore(draft)}
      onChange={({ target, nativeEvent }) => {
        onTyping();
        const { inputType = '', isComposing: isUnfinished = false } =
          nativeEvent instanceof InputEvent ? nativeEvent : {};
        draft.edit(target.value, inputType.startsWith('history'));
        if (!isUnfinished) onEdited?.();
      }}
      onCompositionEnd={onEdited}
      readOnly={readOnly}
      // Nothing else may change the text either.
      {...(!readOnly && { onKeyDown: answerAnyKey, onPaste: paste })}
      {...rest}
    />
  );
}
