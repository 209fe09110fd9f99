/*
 * Shows the dialog in which an extension is added, edited or removed, and asks before changes are
 * dropped or the extension is deleted. `useExtensionForm` owns the form, the half-typed rows, the
 * faults and the submit; the dialog itself only remembers which question is open. Edits travel
 * from the fields through `change` and `changePending` into that state and come back as props.
 * Ways out of the dialog pass through `askToClose`, except the two confirmations, which call
 * `onClose` directly because the user has already answered.
 */
import { CircleAlert, Info, Pencil, Plus, Trash2 } from 'lucide-react';
import { Fragment, useRef, useState } from 'react';
import { configKeyOf } from '../../../shell/config/builtinExtensions.ts';
import { useConfig } from '../../../shell/config/ConfigContext.tsx';
import { normalizeExtensionKey } from '../../../shell/config/extensionNames.ts';
import { defineMessages, useIntl } from '../../../shell/i18n.ts';
import { Button } from '../../../shell/ui/Button.tsx';
import { ConfirmationModal } from '../../../shell/ui/ConfirmationModal.tsx';
import { Dialog, DialogContent, DialogFooter, DialogTitle } from '../../../shell/ui/Dialog.tsx';
import { isComposing } from '../../../shell/ui/keys.ts';
import { PairRows } from '../../../shell/ui/PairRows.tsx';
import { Spinner } from '../../../shell/ui/Spinner.tsx';
import { ExtensionConfigFields, ExtensionInfoFields } from './ExtensionFields.tsx';
import { isMasked } from './extensionForm.ts';
import { rowKindsOf } from './formChecks.ts';
import { rowMessages } from './rowMessages.ts';
import { type ExtensionFormOptions, useExtensionForm } from './useExtensionForm.ts';

const messages = defineMessages({
  deleteTitle: {
    id: 'extensionModal.deleteExtensionTitle',
    defaultMessage: 'Delete Extension "{name}"',
  },
  deleteDescription: {
    id: 'extensionModal.deleteDescription',
    defaultMessage: 'This will permanently remove this extension and all of its settings.',
  },
  installationNotes: {
    id: 'extensionModal.installationNotes',
    defaultMessage: 'Installation Notes',
  },
  cancel: { id: 'extensionModal.cancel', defaultMessage: 'Cancel' },
  confirmRemoval: { id: 'extensionModal.confirmRemoval', defaultMessage: 'Confirm removal' },
  removeExtension: { id: 'extensionModal.removeExtension', defaultMessage: 'Remove extension' },
  unsavedTitle: { id: 'extensionModal.unsavedChangesTitle', defaultMessage: 'Unsaved Changes' },
  unsavedMessage: {
    id: 'extensionModal.unsavedChangesMessage',
    defaultMessage:
      'You have unsaved changes to the extension configuration. Are you sure you want to close without saving?',
  },
  closeWithoutSaving: {
    id: 'extensionModal.closeWithoutSaving',
    defaultMessage: 'Close Without Saving',
  },
  connecting: { id: 'extensionModal.connecting', defaultMessage: 'Connecting...' },
});

/**
 * Notes are plain text; `whitespace-pre-line` keeps their line breaks, which HTML would otherwise
 * fold into spaces.
 */
function InstallationNotes({ notes }: { notes: string }) {
  const { formatMessage } = useIntl();
  return (
    <aside className="grid grid-cols-[16px_1fr] items-center gap-x-2 rounded-lg bg-background-secondary p-3 text-sm">
      <Info aria-hidden className="size-4 text-text-info" />
      <h3 className="font-semibold">{formatMessage(messages.installationNotes)}</h3>
      <p className="col-start-2 wrap-anywhere whitespace-pre-line text-text-secondary">{notes}</p>
    </aside>
  );
}

/** The first line says what is wrong; the rest are the words of the program or the server. */
function Failure({ text }: { text: string }) {
  // 'Cannot start\nline a\nline b' gives the reason 'Cannot start' and two details, joined again
  // in a scrolling block. A text of one line leaves `details` empty, and the block is left out.
  const [reason, ...details] = text.split('\n');
  return (
    <div
      role="alert"
      className="grid grid-cols-[16px_1fr] gap-x-2 gap-y-1 text-sm wrap-anywhere text-text-danger"
    >
      <CircleAlert aria-hidden className="mt-0.5 size-4" />
      <p>{reason}</p>
      {details.length > 0 && (
        <pre className="col-start-2 max-h-20 overflow-y-auto font-mono text-xs whitespace-pre-wrap text-text-secondary">
          {details.join('\n')}
        </pre>
      )}
    </div>
  );
}

interface FormBodyProps {
  state: ReturnType<typeof useExtensionForm>;
  /** The name under which the extension is configured so far. */
  ownName: string | undefined;
}

/**
 * Gets the hook's whole state from the dialog and must not call `useExtensionForm` itself: a
 * second call would have its own state, apart from the one that the submit button uses.
 */
function FormBody({ state, ownName }: FormBodyProps) {
  const { form, faults, pending, isBusy, change, changePending } = state;
  const { extensionsList } = useConfig();
  const key = normalizeExtensionKey(form.name);
  // Names are compared by their normalized keys, so two spellings that share a key count as the
  // same extension. The extension being edited is skipped by its configured name, or it would
  // clash with itself. Outside edit mode `ownName` is undefined and nothing is skipped. While a
  // submit runs the hint is held back.
  const isNameTaken =
    !isBusy && extensionsList.some((other) => other.name !== ownName && configKeyOf(other) === key);
  // One disabled fieldset locks the inputs inside it during a submit. Each kind from `rowKindsOf`
  // is at once a key of the form, of `pending` and of `rowMessages`, so a new kind needs an entry
  // in all three. Empty cells are marked as soon as `faults` exists, even if it holds no fault for
  // the rows.
  return (
    <div className="-mx-6 overflow-y-auto px-6 py-1">
      <fieldset disabled={isBusy} className="grid min-w-0 gap-4">
        {form.installation_notes && <InstallationNotes notes={form.installation_notes} />}
        <ExtensionInfoFields
          form={form}
          faults={faults}
          isNameTaken={isNameTaken}
          onChange={change}
        />
        <hr />
        <ExtensionConfigFields form={form} faults={faults} onChange={change} />
        {rowKindsOf(form).map((kind) => (
          <Fragment key={kind}>
            <hr />
            <PairRows
              messages={rowMessages[kind]}
              hasUniqueNames={kind === 'headers'}
              isMasked={isMasked}
              rows={form[kind]}
              pending={pending[kind]}
              marksEmpty={faults !== undefined}
              onRowsChange={(rows) => change({ [kind]: rows })}
              onPendingChange={(row) => changePending({ [kind]: row })}
            />
          </Fragment>
        ))}
      </fieldset>
    </div>
  );
}

interface ExtensionModalProps extends ExtensionFormOptions {
  title: string;
  submitLabel: string;
  /** Removes the extension that the dialog was opened for, whatever its name field says by now. */
  onDelete?: () => void;
}

/** Adds an extension, completes one that came by a link, or changes or removes one. */
export function ExtensionModal({ title, submitLabel, onDelete, ...options }: ExtensionModalProps) {
  const { initialData, modalType, onClose } = options;
  const { formatMessage } = useIntl();
  const state = useExtensionForm(options);
  // Undefined means that no question is open. As one value serves both confirmations, they can't
  // be open together.
  const [question, setQuestion] = useState<'leave' | 'remove'>();
  const submitButton = useRef<HTMLButtonElement>(null);
  // An untouched form closes at once; a changed one first opens the 'leave' question. The dialog's
  // own dismissal and the Cancel button both come through here.
  const askToClose = () => (state.isChanged ? setQuestion('leave') : onClose());
  const Icon = modalType === 'add' ? Plus : Pencil;

  // `open` is constant, so a dismissal doesn't hide the dialog by itself: it stays until the
  // parent stops rendering it after `onClose`. That is what leaves room for the question about
  // unsaved changes.
  return (
    <Dialog
      open
      onOpenChange={(_, { event }) => {
        // A key pressed while an input method is composing, such as Escape to drop a candidate,
        // belongs to the composition and must not close the dialog.
        if (!(event instanceof KeyboardEvent && isComposing(event))) askToClose();
      }}
    >
      <DialogContent className="flex flex-col sm:max-w-[600px] data-nested-dialog-open:brightness-75">
        <DialogTitle className="flex items-center gap-2">
          <Icon aria-hidden className="size-4" strokeWidth={1.75} />
          {title}
        </DialogTitle>
        <form
          className="flex min-h-0 flex-col gap-4"
          onSubmit={(event) => {
            // Without this the browser would submit the form itself and reload the page.
            event.preventDefault();
            // The fields are locked meanwhile, and would lose the focus.
            if (state.isValid) submitButton.current?.focus();
            // Called for an invalid form as well, since `aria-disabled` doesn't stop a press. The
            // hook decides what happens then, and the faults it sets make the fields show their
            // messages.
            state.submit();
          }}
        >
          <FormBody state={state} ownName={modalType === 'edit' ? initialData.name : undefined} />
          {state.failure && <Failure text={state.failure} />}
          <DialogFooter>
            {onDelete && (
              <Button
                variant="ghost"
                className="-ml-2 px-2 text-text-danger hover:text-text-danger sm:mr-auto"
                disabled={state.isBusy}
                onClick={() => setQuestion('remove')}
              >
                <Trash2 aria-hidden />
                {formatMessage(messages.removeExtension)}
              </Button>
            )}
            <Button variant="outline" onClick={askToClose}>
              {formatMessage(messages.cancel)}
            </Button>
            {/* Not `disabled`: a press then shows what is still missing. */}
            <Button
              ref={submitButton}
              type="submit"
              aria-disabled={!state.isValid || state.isBusy}
              className="aria-disabled:cursor-not-allowed aria-disabled:opacity-50"
            >
              {state.isBusy && <Spinner />}
              {state.isBusy ? formatMessage(messages.connecting) : submitLabel}
            </Button>
          </DialogFooter>
        </form>
        <ConfirmationModal
          isOpen={question === 'leave'}
          title={formatMessage(messages.unsavedTitle)}
          message={formatMessage(messages.unsavedMessage)}
          confirmLabel={formatMessage(messages.closeWithoutSaving)}
          onConfirm={onClose}
          onCancel={() => setQuestion(undefined)}
        />
        <ConfirmationModal
          isOpen={question === 'remove'}
          title={formatMessage(messages.deleteTitle, { name: initialData.name })}
          message={formatMessage(messages.deleteDescription)}
          confirmLabel={formatMessage(messages.confirmRemoval)}
          cancelLabel={formatMessage(messages.cancel)}
          confirmVariant="destructive"
          onConfirm={() => {
            // The button that leads here is rendered only when `onDelete` is given. The removal is
            // started first and the dialog closes without asking about unsaved changes, which
            // would be lost with the extension anyway.
            onDelete?.();
            onClose();
          }}
          onCancel={() => setQuestion(undefined)}
        />
      </DialogContent>
    </Dialog>
  );
}
