/*
 * Gives components the default model and its provider, along with a changeModel that reports
 * failures as toasts. The change itself is done by the shared changeModel function; the hook hands
 * it showFailure, which turns the failed choice and its error into a translated message.
 */
import { useMemo } from 'react';
import { getErrorMessage } from '../agent/connection/agentErrors.ts';
import { providerName } from '../agent/providers/providerNames.ts';
import { defineMessages, useIntl } from '../shell/i18n.ts';
import { useStore } from '../lib/store.ts';
import { showErrorToast } from '../shell/toasts/toasts.ts';
import { changeModel, defaultModel, type ModelChoice } from './modelAndProvider.ts';

const messages = defineMessages({
  modelChangeFailed: {
    id: 'modelAndProviderContext.modelChangeFailed',
    defaultMessage: '{provider}/{model} failed',
  },
});

/** The default model, drawn again when it changes, and the one road to change any model. */
export function useModelAndProvider() {
  const { model, provider } = useStore(defaultModel);
  const { formatMessage } = useIntl();
  // The returned object stays the same until the model, the provider or formatMessage changes, so
  // components can list it as a dependency without running effects on each render.
  return useMemo(() => {
    const showFailure = ({ name, provider: providerId }: ModelChoice, error: unknown) => {
      showErrorToast({
        title: formatMessage(messages.modelChangeFailed, {
          provider: providerName(providerId),
          model: name,
        }),
        msg: getErrorMessage(error),
        traceback: String(error),
      });
    };
    return {
      currentModel: model,
      currentProvider: provider,
      changeModel: (sessionId: string | null, choice: ModelChoice) =>
        changeModel(sessionId, choice, showFailure),
    };
  }, [model, provider, formatMessage]);
}
