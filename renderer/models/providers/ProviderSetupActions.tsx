/*
 * Shows one of two button sets for a provider: the question before a removal, or the delete,
 * cancel and submit buttons. Nothing is remembered here; the parent decides through
 * showDeleteConfirmation which set appears, and each press goes back to it as a callback. An
 * active provider can still be asked about, but the question then explains the refusal and carries
 * no confirm handler.
 */
import type { ProviderConfigKey } from '../../agent/providers/providers.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { FormButtons, RemovalQuestion } from './ProviderButtons.tsx';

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
   * Only the length counts here: it picks the label of the submit button.
   */
  primaryParameters: readonly ProviderConfigKey[];
  busy: boolean;
  /**
   * Governs the delete button alone; the question does not look at it.
   */
  canDelete: boolean;
  isActiveProvider: boolean;
  showDeleteConfirmation: boolean;
  formId: string;
  onCancel: () => void;
  /**
   * Wired to the delete button, whereas onConfirmDelete is wired to the answer in the question.
   */
  onDelete: () => void;
  onConfirmDelete: () => void;
  onCancelDelete: () => void;
}

/** The buttons of a provider with settings, and of every question before a removal. */
export function ProviderSetupActions(props: ProviderSetupActionsProps) {
  const { formatMessage } = useIntl();
  const { providerName, busy, isActiveProvider } = props;
  if (props.showDeleteConfirmation) {
    // Both texts take providerName, so one call below can format either.
    const text = isActiveProvider ? messages.cannotDeleteActive : messages.confirmDeleteMessage;
    return (
      <RemovalQuestion
        text={formatMessage(text, { providerName })}
        busy={busy}
        cancelLabel={formatMessage(isActiveProvider ? messages.ok : messages.cancel)}
        confirmLabel={formatMessage(messages.confirmDelete)}
        onCancel={props.onCancelDelete}
        onConfirm={isActiveProvider ? undefined : props.onConfirmDelete}
      />
    );
  }
  // With no primary parameters there is no such value to send, so the button reads Enable
  // Provider; with one or more it reads Submit.
  const submit = props.primaryParameters.length > 0 ? messages.submit : messages.enableProvider;
  return (
    <FormButtons
      formId={props.formId}
      busy={busy}
      deleteLabel={formatMessage(messages.deleteProvider)}
      cancelLabel={formatMessage(messages.cancel)}
      submitLabel={formatMessage(submit)}
      onDelete={props.canDelete ? props.onDelete : undefined}
      onCancel={props.onCancel}
    />
  );
}
