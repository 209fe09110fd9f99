import { getErrorMessage } from '../agent/connection/agentErrors.ts';
import { defineMessages, useIntl } from '../shell/i18n.ts';
import { showErrorToast } from '../shell/toasts/toasts.ts';

const messages = defineMessages({
  saveFailed: { id: 'configSettings.saveFailed', defaultMessage: 'Save Failed' },
});

/** Waits for a choice to be stored. False after a failure, which the user is told. */
export function useSaving(): (writing: Promise<unknown>) => Promise<boolean> {
  const { formatMessage } = useIntl();
  return async (writing) => {
    try {
      await writing;
      return true;
    } catch (error) {
      console.error('Failed to save a setting:', error);
      showErrorToast({ title: formatMessage(messages.saveFailed), msg: getErrorMessage(error) });
      return false;
    }
  };
}
