/*
 * Shows one of three button rows for the settings of a provider: the ordinary row, a question
 * before a removal, or a refusal when the provider is in use. Which one appears follows from the
 * props alone, so the callbacks merely report what was clicked and the caller has to pass the next
 * state back in. onDelete is the wish to remove, onConfirmDelete the agreement to it. Submitting
 * has no callback, because that button works through the form named by formId.
 */
import { Trash2 } from 'lucide-react';
import { useEffect, useRef } from 'react';
import type { ProviderConfigKey } from '../agent/providers.ts';
import { defineMessages, useIntl } from '../shell/i18n.ts';
import { Button } from '../shell/ui/Button.tsx';
import { Spinner } from '../shell/ui/Spinner.tsx';

const messages = defineMessages({
  cannotDeleteActive: {
    id: 'providerSetupActions.cannotDeleteActive',
    defaultMessage:
      "You cannot delete {providerName} while it's currently in use. Please switch to a different model before deleting this provider.",
  },
  ok: { id: 'providerSetupActions.ok', defaultMessage: 'Ok' },
  confirmDeleteMessage: {
    id: 'providerSetupActions.confirmDeleteMessage',
    defaultMessage:
      'Are you sure you want to delete the configuration parameters for {providerName}? This action cannot be undone.',
  },
  confirmDelete: { id: 'providerSetupActions.confirmDelete', defaultMessage: 'Confirm Delete' },
  cancel: { id: 'providerSetupActions.cancel', defaultMessage: 'Cancel' },
  deleteProvider: { id: 'providerSetupActions.deleteProvider', defaultMessage: 'Delete Provider' },
  submit: { id: 'providerSetupActions.submit', defaultMessage: 'Submit' },
  enableProvider: { id: 'providerSetupActions.enableProvider', defaultMessage: 'Enable Provider' },
});

interface ProviderSetupActionsProps {
  providerName: string;
  /**
   * Only its length counts here: with one parameter the button reads "Submit", with none "Enable
   * Provider".
   */
  primaryParameters: readonly ProviderConfigKey[];
  busy: boolean;
  canDelete: boolean;
  /**
   * Has an effect only while the confirmation is shown, where it turns the question into the
   * refusal.
   */
  isActiveProvider: boolean;
  showDeleteConfirmation: boolean;
  /** The form that the button submits. */
  formId: string;
  onCancel: () => void;
  onDelete: () => void;
  onConfirmDelete: () => void;
  onCancelDelete: () => void;
}

/** The buttons of a provider with settings, and of every question before a removal. */
export function ProviderSetupActions(props: ProviderSetupActionsProps) {
  const { formatMessage } = useIntl();
  const { providerName, busy, showDeleteConfirmation } = props;
  // Sits on the button that changes nothing, Ok or Cancel, in the two confirmation rows. The
  // ordinary row does not attach it.
  const safeButton = useRef<HTMLButtonElement>(null);
  // The button that asked is gone, and the focus with it.
  useEffect(() => {
    // Enter pressed right after the rows have changed thus backs out instead of confirming.
    if (showDeleteConfirmation) safeButton.current?.focus();
  }, [showDeleteConfirmation]);

  // Has to be tested before the plain question, which would otherwise offer onConfirmDelete for
  // the active provider too.
  if (showDeleteConfirmation && props.isActiveProvider) {
    return (
      <div className="grid gap-4">
        <p role="alert" className="text-sm text-text-warning">
          {formatMessage(messages.cannotDeleteActive, { providerName })}
        </p>
        <Button
          ref={safeButton}
          variant="outline"
          className="justify-self-end"
          onClick={props.onCancelDelete}
        >
          {formatMessage(messages.ok)}
        </Button>
      </div>
    );
  }
  if (showDeleteConfirmation) {
    // Both buttons are disabled while busy, so the removal can be neither confirmed twice nor
    // called off halfway.
    return (
      <div className="grid gap-4">
        <p role="alert" className="text-sm text-text-secondary">
          {formatMessage(messages.confirmDeleteMessage, { providerName })}
        </p>
        <div className="flex flex-wrap justify-end gap-2">
          <Button ref={safeButton} variant="outline" disabled={busy} onClick={props.onCancelDelete}>
            {formatMessage(messages.cancel)}
          </Button>
          <Button variant="destructive" disabled={busy} onClick={props.onConfirmDelete}>
            {busy && <Spinner />}
            {formatMessage(messages.confirmDelete)}
          </Button>
        </div>
      </div>
    );
  }
  // Here Cancel stays usable while busy, unlike the other two buttons. The submit button may stand
  // outside its form, as the form attribute links them by id.
  return (
    <div className="flex flex-wrap justify-end gap-2">
      {props.canDelete && (
        <Button
          variant="ghost"
          className="mr-auto px-2 text-text-danger hover:text-text-danger"
          disabled={busy}
          onClick={props.onDelete}
        >
          <Trash2 aria-hidden />
          {formatMessage(messages.deleteProvider)}
        </Button>
      )}
      <Button variant="outline" onClick={props.onCancel}>
        {formatMessage(messages.cancel)}
      </Button>
      <Button type="submit" form={props.formId} disabled={busy}>
        {busy && <Spinner />}
        {formatMessage(
          props.primaryParameters.length > 0 ? messages.submit : messages.enableProvider,
        )}
      </Button>
    </div>
  );
}
