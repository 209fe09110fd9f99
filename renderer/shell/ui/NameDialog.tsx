/*
 * Holds the typed text and a saving flag for a dialog with a single field. Enter and the save
 * button both submit the form, which ends in `save`; cancelling, Escape and the like end in
 * `onClose`. While the saving flag is set, the field is read-only, both buttons are disabled and
 * requests to close are ignored. The caller decides whether the dialog is mounted, since `open` is
 * constant.
 */
import { type FormEvent, useId, useState } from 'react';
import { isComposing } from './keys.ts';
import { Button } from './Button.tsx';
import { Dialog, DialogContent, DialogFooter, DialogTitle } from './Dialog.tsx';
import { Input } from './Input.tsx';

interface NameDialogProps {
  title: string;
  label: string;
  placeholder: string;
  initialName: string;
  cancelLabel: string;
  saveLabel: string;
  /** Takes the place of `saveLabel` while the name is being saved. */
  savingLabel?: string;
  maxLength?: number;
  /** Gets the trimmed name, which is never empty. A dialog still open afterwards begins anew. */
  onSave: (name: string) => void | Promise<void>;
  onClose: () => void;
}

/** Asks for one name. While it is being saved the dialog stays and does nothing. */
export function NameDialog({
  title,
  label,
  placeholder,
  initialName,
  cancelLabel,
  saveLabel,
  savingLabel = saveLabel,
  maxLength,
  onSave,
  onClose,
}: NameDialogProps) {
  const [text, setText] = useState(initialName);
  const [isSaving, setSaving] = useState(false);
  // The save button stands in the footer, outside the form, and submits it through this id.
  const formId = useId();
  // A text of blanks alone trims to an empty name, which disables the save button and stops
  // `save`.
  const name = text.trim();

  const save = async (event: FormEvent) => {
    event.preventDefault();
    if (!name || isSaving) return;
    setSaving(true);
    await onSave(name);
    setText(initialName);
    setSaving(false);
  };

  return (
    <Dialog
      open
      disablePointerDismissal
      onOpenChange={(_, { event }) => {
        // Escape pressed while a word is composed belongs to the input method and must not close
        // the dialog.
        if (isSaving || (event instanceof KeyboardEvent && isComposing(event))) return;
        onClose();
      }}
    >
      <DialogContent className="sm:max-w-[440px]">
        <DialogTitle>{title}</DialogTitle>
        <form id={formId} onSubmit={(event) => void save(event)}>
          <Input
            aria-label={label}
            placeholder={placeholder}
            value={text}
            maxLength={maxLength}
            readOnly={isSaving}
            onChange={(event) => setText(event.target.value)}
            onFocus={(event) => event.target.select()}
            onKeyDown={(event) => {
              // Enter then only confirms the composed word; without this it could submit the form
              // with a half-typed name.
              if (event.key === 'Enter' && isComposing(event)) event.preventDefault();
            }}
          />
        </form>
        <DialogFooter>
          <Button variant="outline" disabled={isSaving} onClick={onClose}>
            {cancelLabel}
          </Button>
          <Button type="submit" form={formId} disabled={!name || isSaving}>
            {isSaving ? savingLabel : saveLabel}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
