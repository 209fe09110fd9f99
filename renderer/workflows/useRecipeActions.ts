/*
 * Carries out what a user does with a recipe: starting a chat from it, copying, exporting,
 * deleting, scheduling and giving it a slash command. Starts share one flag, held outside React,
 * that lets a single start through at a time. Changes to a saved recipe go through library.change,
 * which reads the list again afterwards, while copies and exports leave the library alone.
 * Scheduling and commands settle consent first, and only then touch the stored recipe.
 */
import { useMemo } from 'react';
import { appEvents, sendAppEvent } from '../agent/appEvents.ts';
import { desktopBridge } from '../agent/bridge.ts';
import {
  getErrorMessage,
  isRecipeDeclinedError,
  isRecipeParamsCancelledError,
} from '../agent/connection/agentErrors.ts';
import { encodeRecipe, generateDeepLink } from '../agent/recipes/recipe.ts';
import { askToSchedule, ensureRecipeConsent } from '../agent/recipes/recipeConsent.ts';
import {
  convertRecipeToYaml,
  deleteSavedRecipe,
  type SavedRecipe,
  scheduleSavedRecipe,
  setSavedRecipeSlashCommand,
} from '../agent/recipes/savedRecipes.ts';
import type { Recipe, ScheduleConsent } from '../agent/records/recipes.ts';
import { createSession, type CreateSessionOptions } from '../agent/session/sessionCreation.ts';
import { createStore, useStore } from '../lib/store.ts';
import { type TaskTemplate, templateToRecipe } from '../schedules/tasks/taskTemplates.ts';
import { resolveWorkingDir } from '../shell/config/workingDir.ts';
import { showConfirmDialog } from '../shell/dialogs/messageBox.ts';
import { type MessageDescriptor, useIntl } from '../shell/i18n.ts';
import { resolveSessionInitialMessage } from '../shell/navigation/activeSessions.ts';
import { useSetView } from '../shell/navigation/useSetView.ts';
import { showErrorToast, showSuccessToast } from '../shell/toasts/toasts.ts';
import { describeRecipeSchedule, recipeFileName, type RecipeLibrary } from './recipeLibrary.ts';
import { recipesMessages as texts } from './recipesMessages.ts';

/**
 * Kept at module level so that all components using useRecipeStart see the same flag, whichever of
 * them began the start.
 */
const isStartingRecipe = createStore(false);
export const useIsStartingRecipe = (): boolean => useStore(isStartingRecipe);

/** Starts chats from recipes, one at a time. */
export function useRecipeStart() {
  const { formatMessage } = useIntl();
  const setView = useSetView();
  return useMemo(() => {
    async function start(prepare: () => Promise<[string, CreateSessionOptions]>): Promise<void> {
      // There is no await between this check and the set below, so a second click cannot slip in.
      // It is dropped, not queued.
      if (isStartingRecipe.get()) return;
      isStartingRecipe.set(true);
      try {
        // prepare runs inside the try, so a failure to find the folder or encode the recipe also
        // reaches the toast and releases the flag.
        const session = await createSession(...(await prepare()));
        sendAppEvent(appEvents.SESSION_CREATED, { session });
        setView('pair', {
          disableAnimation: true,
          resumeSessionId: session.id,
          initialMessage: resolveSessionInitialMessage(session),
        });
      } catch (error) {
        // Declining the recipe or closing its parameters is the user's own choice, so no error is
        // shown. The finally block still runs after this return.
        if (isRecipeDeclinedError(error) || isRecipeParamsCancelledError(error)) return;
        console.error('Failed to start a recipe:', error);
        showErrorToast({
          title: formatMessage(texts.errorLoadingRecipes),
          msg: getErrorMessage(error, 'Failed to load recipe'),
        });
      } finally {
        isStartingRecipe.set(false);
      }
    }

    return {
      startSaved: ({ id }: SavedRecipe) =>
        start(async () => [await resolveWorkingDir(), { recipeId: id }]),
      /** The files of the task get a folder of their own. */
      startTemplate: (template: TaskTemplate) =>
        start(async () => {
          // Encoding comes first, so a template that cannot be encoded leaves no new folder
          // behind.
          const recipeDeeplink = await encodeRecipe(templateToRecipe(template));
          const folder = await desktopBridge.createTaskWorkspace();
          return [folder, { recipeDeeplink, isOwnRecipe: true }];
        }),
    };
  }, [formatMessage, setView]);
}

/**
 * This does not use the start flag: the new window receives only the recipe's id and the folder,
 * and no session is created here.
 */
export async function openRecipeInNewWindow({ id }: SavedRecipe): Promise<void> {
  const dir = await resolveWorkingDir();
  desktopBridge.createChatWindow({ dir, viewType: 'pair', recipeId: id });
}

async function recipeToYaml(recipe: Recipe): Promise<string> {
  const yaml = await convertRecipeToYaml(recipe);
  // An empty result becomes an error, so the clipboard or file is never overwritten with nothing
  // while the user is told it worked.
  if (!yaml) throw new Error('The agent made an empty text of the recipe');
  return yaml;
}

/** What can be done with a saved recipe; each action tells the user how it went. */
export function useRecipeActions(library: RecipeLibrary) {
  const { formatMessage } = useIntl();
  return useMemo(() => {
    const tell = (title: MessageDescriptor, msg: MessageDescriptor, values = {}) =>
      showSuccessToast({ title: formatMessage(title), msg: formatMessage(msg, values) });

    // The work shows its own success toast as its last step, so a throw anywhere before it leads
    // to the failure toast alone. The cause goes to the console, and the user sees the fixed text.
    async function attempt(
      work: () => Promise<void>,
      title: MessageDescriptor,
      msg: MessageDescriptor,
    ): Promise<void> {
      try {
        await work();
      } catch (error) {
        console.error('Failed to share a recipe:', error);
        showErrorToast({ title: formatMessage(title), msg: formatMessage(msg) });
      }
    }

    return {
      copyLink: ({ recipe }: SavedRecipe) =>
        attempt(
          async () => {
            await navigator.clipboard.writeText(await generateDeepLink(recipe));
            tell(texts.deeplinkCopiedTitle, texts.deeplinkCopiedMsg);
          },
          texts.copyFailedTitle,
          texts.copyDeeplinkFailedMsg,
        ),

      copyYaml: ({ recipe }: SavedRecipe) =>
        attempt(
          async () => {
            await navigator.clipboard.writeText(await recipeToYaml(recipe));
            tell(texts.yamlCopiedTitle, texts.yamlCopiedMsg);
          },
          texts.copyFailedTitle,
          texts.copyYamlFailedMsg,
        ),

      exportFile: ({ recipe }: SavedRecipe) =>
        attempt(
          async () => {
            // The text is made before the dialog opens, so a recipe that cannot be converted fails
            // without asking for a place to put it.
            const yaml = await recipeToYaml(recipe);
            const { canceled, filePath } = await desktopBridge.showSaveDialog({
              title: formatMessage(texts.exportRecipeDialogTitle),
              defaultPath: recipeFileName(recipe.title),
              filters: [
                { name: formatMessage(texts.yamlFiles), extensions: ['yaml', 'yml'] },
                { name: formatMessage(texts.allFiles), extensions: ['*'] },
              ],
            });
            // Leaving the dialog is no failure, so neither toast appears.
            if (canceled || !filePath) return;
            // writeFile reports failure by a falsy result. Throwing here turns that into the
            // failure toast of attempt.
            if (!(await desktopBridge.writeFile(filePath, yaml))) {
              throw new Error('The file could not be written');
            }
            tell(texts.recipeExportedTitle, texts.recipeExportedMsg, { filePath });
          },
          texts.exportFailedTitle,
          texts.exportFailedMsg,
        ),

      askAndDelete: async ({ id, recipe: { title } }: SavedRecipe) => {
        const isConfirmed = await showConfirmDialog({
          title: formatMessage(texts.deleteRecipeTitle),
          message: formatMessage(texts.deleteRecipeConfirm, { title }),
          detail: formatMessage(texts.deleteRecipeDetail),
          cancelLabel: formatMessage(texts.cancel),
          confirmLabel: '删除',
          tone: 'danger',
          icon: 'trash',
        });
        if (!isConfirmed) return;
        // A returned reason means the delete failed. The library has already put it in its state,
        // so no toast is added here.
        if (await library.change(() => deleteSavedRecipe(id), 'Failed to delete recipe')) return;
        showSuccessToast({ title, msg: formatMessage(texts.recipeDeletedSuccess) });
      },

      /** Null ends the schedule. This answers why it failed, as `setCommand` does. */
      schedule: async ({ id, recipe, schedule_cron: known }: SavedRecipe, cron: string | null) => {
        // A null cron gives: Failed to remove schedule.
        const failure = `Failed to ${cron ? 'save' : 'remove'} schedule`;
        let consent: ScheduleConsent | undefined;
        try {
          // Consent is asked for only when a recipe gets its first schedule. Changing a known one,
          // or removing it, passes undefined on.
          if (cron && !known) consent = await askToSchedule(recipe, id);
        } catch (error) {
          // The dialog stays as it was.
          return isRecipeDeclinedError(error) ? '' : getErrorMessage(error, failure);
        }
        const change = () => scheduleSavedRecipe(id, cron, consent);
        const error = await library.change(change, failure);
        // The answers differ in meaning: undefined is success, an empty text means the user
        // declined, and other text is the reason to show. A caller that tests only for truth would
        // take declining for success.
        if (error) return error;
        if (cron) {
          const schedule = describeRecipeSchedule(cron);
          tell(texts.scheduleSavedTitle, texts.scheduleSavedMsg, { schedule });
        } else tell(texts.scheduleRemovedTitle, texts.scheduleRemovedMsg);
        return undefined;
      },

      /** An empty text takes the command away. A command starts the recipe without a question. */
      setCommand: async ({ id, recipe }: SavedRecipe, command: string) => {
        const failure = `Failed to ${command ? 'save' : 'remove'} slash command`;
        try {
          // Consent must be settled before the command is stored, since declining has to leave the
          // old command in place. Removing a command asks nothing.
          if (command) await ensureRecipeConsent(recipe, id);
        } catch (error) {
          return isRecipeDeclinedError(error) ? '' : getErrorMessage(error, failure);
        }
        // The empty text becomes null for the agent. A failed change returns before the toast, so
        // success is told only after the list was read again.
        const error = await library.change(
          () => setSavedRecipeSlashCommand(id, command || null),
          failure,
        );
        if (error) return error;
        if (command) tell(texts.slashCommandSavedTitle, texts.slashCommandSavedMsg, { command });
        else tell(texts.slashCommandRemovedTitle, texts.slashCommandRemovedMsg);
        return undefined;
      },
    };
  }, [formatMessage, library]);
}
