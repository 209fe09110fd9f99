/*
 * Gives the history its actions on sessions: rename, duplicate, delete, export and import. Each
 * hands its work to attempt, which turns the outcome into a toast and a boolean instead of passing
 * the error on. Where the set of sessions may have changed, an app event follows, and
 * SessionHistory answers it by loading again. Deleting and importing first ask the user, and end
 * silently if nothing was confirmed or chosen.
 */
import { useMemo } from 'react';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import { appEvents, sendAppEvent } from '../../agent/appEvents.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import {
  acpExportSession,
  acpForkSession,
  acpImportSession,
  type SessionListItem,
} from '../../agent/session/sessions.ts';
import { download } from '../../shell/files/download.ts';
import { defineMessages, type MessageDescriptor, useIntl } from '../../shell/i18n.ts';
import { showConfirmDialog } from '../../shell/dialogs/messageBox.ts';
import { toast } from '../../shell/toasts/toasts.ts';
import { deleteSession, renameSession } from '../sessionActions.ts';
import { openImportedChat } from './importedChat.ts';

const messages = defineMessages({
  cancel: { id: 'sessions.cancel', defaultMessage: 'Cancel' },
  updated: {
    id: 'sessions.toast.updated',
    defaultMessage: 'Session description updated successfully',
  },
  updateFailed: {
    id: 'sessions.toast.updateFailed',
    defaultMessage: 'Failed to update session description: {error}',
  },
  deleteTitle: { id: 'sessions.delete.title', defaultMessage: 'Delete Session' },
  deleteQuestion: {
    id: 'sessions.delete.message',
    defaultMessage:
      'Are you sure you want to delete the session "{name}"? This action cannot be undone.',
  },
  deleted: { id: 'sessions.toast.deleted', defaultMessage: 'Session deleted successfully' },
  deleteFailed: {
    id: 'sessions.toast.deleteFailed',
    defaultMessage: 'Failed to delete session "{name}": {error}',
  },
  duplicated: {
    id: 'sessions.toast.duplicated',
    defaultMessage: 'Session "{name}" duplicated successfully',
  },
  duplicateFailed: {
    id: 'sessions.toast.duplicateFailed',
    defaultMessage: 'Failed to duplicate session: {error}',
  },
  imported: { id: 'sessions.toast.imported', defaultMessage: 'Session imported successfully' },
  importFailed: {
    id: 'sessions.toast.importFailed',
    defaultMessage: 'Failed to import session: {error}',
  },
  exported: { id: 'sessions.toast.exported', defaultMessage: 'Session exported successfully' },
  exportFailed: {
    id: 'sessions.toast.exportFailed',
    defaultMessage: 'Failed to export session: {error}',
  },
});

/**
 * The keys are the formats that export accepts; a new format needs an entry here.
 */
const fileTypes = {
  json: { type: 'application/json', extension: 'json' },
  markdown: { type: 'text/markdown', extension: 'md' },
};

/** What can be done with the sessions of the history; each tells the user how it went. */
export function useHistoryActions() {
  const { formatMessage } = useIntl();
  // The actions stay the same object until formatMessage changes, so components can depend on
  // them.
  return useMemo(() => {
    // Resolves to true once the work is done and to false if it threw, so a caller that needs to
    // know checks the result rather than catching. Both messages get the name; those without a
    // place for it can leave it out.
    async function attempt(
      work: () => Promise<void>,
      done: MessageDescriptor,
      failed: MessageDescriptor,
      name = '',
    ): Promise<boolean> {
      try {
        await work();
      } catch (error) {
        const text = formatMessage(failed, {
          name,
          error: getErrorMessage(error, 'Unknown error'),
        });
        console.error(text);
        toast.error(text);
        return false;
      }
      // Stands outside the try, so that trouble with showing this toast is not reported as a
      // failure of the work.
      toast.success(formatMessage(done, { name }));
      return true;
    }

    return {
      rename: ({ id }: SessionListItem, newName: string) =>
        attempt(() => renameSession(id, newName), messages.updated, messages.updateFailed),

      duplicate: ({ id, name }: SessionListItem) =>
        attempt(
          async () => {
            await acpForkSession(id);
            // Sent only after the fork has succeeded; a failed one leaves the list as it is.
            sendAppEvent(appEvents.SESSION_CREATED);
          },
          messages.duplicated,
          messages.duplicateFailed,
          name,
        ),

      askAndDelete: async ({ id, name }: SessionListItem) => {
        const title = formatMessage(messages.deleteTitle);
        const confirmed = await showConfirmDialog({
          title,
          message: formatMessage(messages.deleteQuestion, { name }),
          cancelLabel: formatMessage(messages.cancel),
          confirmLabel: title,
          tone: 'danger',
          icon: 'trash',
        });
        if (!confirmed) return;
        const { deleted, deleteFailed } = messages;
        // After a failure the list is read again in full. The change 'latest' would not do: it
        // joins one fresh page with the sessions already shown, so one that no longer exists would
        // stay.
        if (await attempt(() => deleteSession(id), deleted, deleteFailed, name)) return;
        // The session may have been gone already.
        sendAppEvent(appEvents.SESSIONS_CHANGED, 'new');
      },

      export: ({ id, name }: SessionListItem, format: 'json' | 'markdown') => {
        const { type, extension } = fileTypes[format];
        return attempt(
          async () => {
            const text = await acpExportSession(id, format);
            // A session named Trip becomes Trip.md for markdown and Trip.json for json.
            download(new File([text], `${name}.${extension}`, { type }));
          },
          messages.exported,
          messages.exportFailed,
        );
      },

      import: async () => {
        const file = await desktopBridge.selectImportSessionFile();
        // Without a file there is nothing to report, so no toast appears.
        if (!file) return;
        await attempt(
          async () => {
            // Thrown inside the work so that a file that could not be read ends in the same
            // failure toast as a failed import.
            if (file.error) throw new Error(file.error);
            // The folder function is handed over, not called here: openImportedChat calls it last,
            // so a file that is no exported chat fails before a folder is made.
            const text = await openImportedChat(file.contents, desktopBridge.createTaskWorkspace);
            await acpImportSession(text);
            sendAppEvent(appEvents.SESSION_CREATED);
          },
          messages.imported,
          messages.importFailed,
        );
      },
    };
  }, [formatMessage]);
}
