/*
 * Wraps the template functions for the interface: it asks before edits or customizations are lost,
 * and reports how each call to the agent ended. The calls run through `report`, which looks up the
 * wording in `outcomes` and handles the failure itself, so components can start an action without
 * catching anything.
 */
import { useMemo } from 'react';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import { showConfirmDialog } from '../../shell/dialogs/messageBox.ts';
import { type MessageDescriptor, useIntl } from '../../shell/i18n.ts';
import { showErrorToast, showSuccessToast } from '../../shell/toasts/toasts.ts';
import { promptsMessages as texts } from './promptsMessages.ts';
import * as templates from './promptTemplates.ts';

/** At the top a toast would lie over the editor's buttons. */
const toastOptions = { position: 'bottom-center' } as const;

/** Each call has a line in the log and a toast for its failure, and a toast for its success. */
const outcomes = {
  list: { log: 'Failed to fetch prompts:', failed: texts.failedToLoadPrompts },
  get: { log: 'Failed to fetch prompt:', failed: texts.failedToLoadPrompt },
  save: {
    log: 'Failed to save prompt:',
    failed: texts.failedToSavePrompt,
    done: texts.promptSaved,
  },
  reset: {
    log: 'Failed to reset prompt:',
    failed: texts.failedToResetPrompt,
    done: texts.promptResetToDefault,
  },
  resetAll: {
    log: 'Failed to reset all prompts:',
    failed: texts.failedToResetPrompts,
    done: texts.allPromptsReset,
  },
};

export function usePromptActions() {
  const { formatMessage } = useIntl();
  // The actions keep their identity while `formatMessage` does. `PromptsSettingsSection` has
  // `load` in the dependencies of its effect, so a new one each render would load again and close
  // an unchanged template.
  return useMemo(() => {
    async function report(call: keyof typeof outcomes, work: Promise<void>): Promise<void> {
      const outcome = outcomes[call];
      try {
        await work;
      } catch (error) {
        console.error(outcome.log, error);
        const failure = { title: formatMessage(outcome.failed), msg: getErrorMessage(error) };
        showErrorToast(failure, toastOptions);
        return;
      }
      // Loading succeeds in silence. The other calls go on to fetch the list anew, which brings
      // its badges up to date; that inner report is for 'list', which has no `done`, so it goes no
      // deeper.
      if (!('done' in outcome)) return;
      showSuccessToast({ title: formatMessage(outcome.done), toastOptions });
      await report('list', templates.loadPrompts());
    }

    const ask = (
      tone: 'danger' | 'warning',
      action: MessageDescriptor,
      question: MessageDescriptor,
      title = action,
    ) =>
      showConfirmDialog({
        title: formatMessage(title),
        message: formatMessage(question),
        confirmLabel: formatMessage(action),
        tone,
        icon: 'edit',
      });

    const mayDropEdits = async (
      ...question: [MessageDescriptor, MessageDescriptor, MessageDescriptor?]
    ) => !templates.hasUnsavedChanges(templates.openPrompt.get()) || ask('warning', ...question);

    return {
      load: () => report('list', templates.loadPrompts()),
      edit: (name: string) => report('get', templates.editPrompt(name)),
      save: (open: templates.OpenPrompt) => report('save', templates.savePrompt(open)),
      reset: async (name: string) => {
        if (!(await ask('danger', texts.resetToDefault, texts.confirmResetOne))) return;
        await report('reset', templates.resetPrompt(name));
      },
      resetAll: async () => {
        if (!(await ask('danger', texts.resetAll, texts.confirmResetAll))) return;
        await report('resetAll', templates.resetAllPrompts());
      },
      restoreDefault: async (defaultContent: string) => {
        if (!(await mayDropEdits(texts.restoreDefault, texts.confirmReplaceWithDefault))) return;
        // Changes the text in the editor and nothing at the agent; it takes a save to keep it,
        // unlike `reset`.
        templates.setPromptText(defaultContent);
      },
      back: async () => {
        if (!(await mayDropEdits(texts.backToList, texts.confirmUnsavedBack, texts.unsavedChanges)))
          return;
        templates.closePrompt();
      },
    };
  }, [formatMessage]);
}
