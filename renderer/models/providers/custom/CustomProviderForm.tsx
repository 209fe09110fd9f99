/*
 * Holds the state of the form for a custom provider and passes it to the groups of inputs. The
 * stored provider becomes editable fields once, at the first render; on submit the fields are
 * checked, and only without faults are they turned into a request for onSubmit. Saving and
 * deleting both go through run, which keeps busy and failure in step. Deleting takes two presses:
 * the first swaps the buttons for a question, the second calls onDelete.
 */
import { type FormEvent, useEffect, useRef, useState } from 'react';
import { getErrorMessage } from '../../../agent/connection/agentErrors.ts';
import type { CustomProviderRequest } from '../../../agent/providers/providers.ts';
import { defineMessages, useIntl } from '../../../shell/i18n.ts';
import { PairRows } from '../../../shell/ui/PairRows.tsx';
import {
  type CustomProviderFields,
  type FieldFault,
  findFaults,
  toFields,
  toRequest,
} from './customProviderFields.ts';
import { AddressFields, KeyFields, ModelsFields } from './CustomProviderInputs.tsx';
import { headerMessages } from './headerMessages.ts';
import { FormButtons, RemovalQuestion } from '../ProviderButtons.tsx';
import { SecureStorageNotice } from '../SecureStorageNotice.tsx';

/**
 * The two delete texts name no provider and so need no values. submitError heads a failed save
 * only; a failed delete shows just its reason.
 */
const messages = defineMessages({
  submitError: {
    id: 'customProviderForm.submitError',
    defaultMessage: 'Failed to save provider. Please check your configuration and try again.',
  },
  cannotDeleteActive: {
    id: 'customProviderForm.cannotDeleteActive',
    defaultMessage:
      "You cannot delete this provider while it's currently in use. Please switch to a different model first.",
  },
  deleteConfirmation: {
    id: 'customProviderForm.deleteConfirmation',
    defaultMessage:
      'Are you sure you want to delete this custom provider? This will permanently remove the provider and its stored API key. This action cannot be undone.',
  },
  confirmDelete: { id: 'customProviderForm.confirmDelete', defaultMessage: 'Confirm Delete' },
  deleteProvider: { id: 'customProviderForm.deleteProvider', defaultMessage: 'Delete Provider' },
  cancel: { id: 'customProviderForm.cancel', defaultMessage: 'Cancel' },
  updateProvider: { id: 'customProviderForm.updateProvider', defaultMessage: 'Update Provider' },
  createProvider: { id: 'customProviderForm.createProvider', defaultMessage: 'Create Provider' },
});

interface CustomProviderFormProps {
  /** Rejects when the provider could not be saved. */
  onSubmit: (request: CustomProviderRequest) => Promise<void>;
  onCancel: () => void;
  /**
   * The delete button needs both this and initialData, so a provider still being created has none.
   */
  onDelete?: (() => Promise<void>) | undefined;
  /** The provider is in use and cannot be deleted. */
  isActiveProvider?: boolean;
  /** The provider as it is stored; its key never is among it. */
  initialData?: CustomProviderRequest | undefined;
  /**
   * When false, only the key section and the storage notice are drawn; the other fields keep their
   * initial values and still go into toRequest.
   */
  isEditable: boolean;
}

/** Creates or changes a provider at an address that the user gives. */
export function CustomProviderForm({
  onSubmit,
  onCancel,
  onDelete,
  isActiveProvider = false,
  initialData,
  isEditable,
}: CustomProviderFormProps) {
  const { formatMessage } = useIntl();
  // The function form runs toFields on the first render only. A later change of initialData does
  // not reset what the user has typed.
  const [fields, setFields] = useState(() => toFields(initialData));
  // Replaced when a submit is checked, not on typing, so a mark stays until the next try.
  const [faults, setFaults] = useState<readonly FieldFault[]>([]);
  const [failure, setFailure] = useState('');
  const [busy, setBusy] = useState(false);
  const [isDeleting, setIsDeleting] = useState(false);

  const form = useRef<HTMLFormElement>(null);
  // The first field with a fault may be far above the buttons.
  useEffect(() => {
    // Effects run after the faults are drawn, so the marked inputs can be found by now. An empty
    // list, at first or after a submit without faults, must not move the focus.
    if (faults.length > 0)
      form.current?.querySelector<HTMLElement>('[data-invalid] input')?.focus();
  }, [faults]);

  const part = {
    fields,
    faults,
    // Merges into the newest state rather than the fields of this render, so two changes in one
    // event, such as rows and pending header, are both kept.
    change: (changed: Partial<CustomProviderFields>) =>
      setFields((now) => ({ ...now, ...changed })),
  };

  // A rejection of work ends here as the failure text, which is why callers can discard the
  // promise. After a success only busy is reset; anything further is up to the callbacks.
  async function run(work: () => Promise<void>): Promise<void> {
    setBusy(true);
    setFailure('');
    try {
      await work();
    } catch (error) {
      console.error('Failed to save custom provider:', error);
      setFailure(getErrorMessage(error));
    } finally {
      setBusy(false);
    }
  }

  function submit(event: FormEvent): void {
    event.preventDefault();
    // A submit event, for instance from Enter in a field, must not start a save beside a running
    // one or behind the question.
    if (busy || isDeleting) return;
    const found = findFaults(fields, initialData);
    setFaults(found);
    if (found.length === 0) void run(() => onSubmit(toRequest(fields, initialData)));
  }

  return (
    <form
      ref={form}
      className="@container flex min-h-0 flex-col gap-4"
      noValidate
      onSubmit={submit}
    >
      <div className="-mx-6 min-h-0 overflow-x-hidden overflow-y-auto overscroll-contain pl-6 [scrollbar-width:thin]">
        {/* The fields are as wide as the buttons below, with and without a scroll bar. */}
        <div className="grid w-[100cqw] gap-4 pb-1">
          {isEditable && <AddressFields {...part} />}
          <KeyFields {...part} isStored={initialData !== undefined} />
          {isEditable && <ModelsFields {...part} />}
          {isEditable && (
            <PairRows
              messages={headerMessages}
              rows={fields.headers}
              pending={fields.newHeader}
              hasUniqueNames
              onRowsChange={(headers) => part.change({ headers })}
              onPendingChange={(newHeader) => part.change({ newHeader })}
            />
          )}
          <SecureStorageNotice />
        </div>
      </div>
      {failure && (
        <div role="alert" className="text-sm text-text-danger">
          {!isDeleting && formatMessage(messages.submitError)}
          <p className="text-xs wrap-anywhere">{failure}</p>
        </div>
      )}
      {isDeleting && onDelete ? (
        <RemovalQuestion
          className="border-t pt-4"
          text={formatMessage(
            isActiveProvider ? messages.cannotDeleteActive : messages.deleteConfirmation,
          )}
          busy={busy}
          cancelLabel={formatMessage(messages.cancel)}
          confirmLabel={formatMessage(messages.confirmDelete)}
          onCancel={() => {
            // Without this, the reason of a failed delete would reappear under the heading for a
            // failed save.
            setFailure('');
            setIsDeleting(false);
          }}
          onConfirm={isActiveProvider ? undefined : () => void run(onDelete)}
        />
      ) : (
        <FormButtons
          busy={busy}
          deleteLabel={formatMessage(messages.deleteProvider)}
          cancelLabel={formatMessage(messages.cancel)}
          submitLabel={formatMessage(
            initialData ? messages.updateProvider : messages.createProvider,
          )}
          onDelete={
            initialData &&
            onDelete &&
            (() => {
              // Clears a save error, which would otherwise stand beside the question as if the
              // delete had failed.
              setFailure('');
              setIsDeleting(true);
            })
          }
          onCancel={onCancel}
        />
      )}
    </form>
  );
}
