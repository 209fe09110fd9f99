/*
 * Asks for a new name for a session and saves it through the agent. The caller's copy of the
 * session is changed only after the agent has accepted the name, so the two do not drift apart
 * when saving fails.
 */
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import { getSessionDisplayName, type Session } from '../../agent/session/sessions.ts';
import { NameDialog } from '../../shell/ui/NameDialog.tsx';
import { renameSession } from '../../sessions/sessionActions.ts';
import { useIntl } from '../../shell/i18n.ts';
import { toastService } from '../../shell/toasts/toasts.ts';
import { sessionActionsHeaderMessages as texts } from './sessionActionsMessages.ts';

const LONGEST_NAME = 200;

interface RenameSessionDialogProps {
  session: Session;
  onSessionChange: (change: (session: Session) => Session) => void;
  close: () => void;
}

export function RenameSessionDialog({ session, onSessionChange, close }: RenameSessionDialogProps) {
  const { formatMessage } = useIntl();

  async function save(newName: string) {
    // Compared with the stored name, not the displayed one that fills the field: where the two
    // differ, saving the field untouched still renames.
    if (newName === session.name) return close();
    try {
      await renameSession(session.id, newName);
    } catch (error) {
      const text = getErrorMessage(error, 'Unknown error');
      toastService.error({ msg: formatMessage(texts.renameFailed, { error: text }) });
      // Returns without `close`, so the dialog stays for another try.
      return;
    }
    close();
    // A function of the session before, so its other fields are kept.
    onSessionChange((before) => ({ ...before, name: newName, user_set_name: true }));
    toastService.success({ msg: formatMessage(texts.renamed) });
  }

  return (
    <NameDialog
      title={formatMessage(texts.renameTitle)}
      label={formatMessage(texts.renamePlaceholder)}
      placeholder={formatMessage(texts.renamePlaceholder)}
      initialName={getSessionDisplayName(session)}
      cancelLabel={formatMessage(texts.cancel)}
      saveLabel={formatMessage(texts.save)}
      savingLabel={formatMessage(texts.saving)}
      maxLength={LONGEST_NAME}
      onSave={save}
      onClose={close}
    />
  );
}
