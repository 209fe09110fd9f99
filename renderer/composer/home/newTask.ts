import {
  applyComposerAccess,
  type ComposerAccessPolicy,
} from '../../agent/decisions/accessMode.ts';
import { appConfig, desktopBridge } from '../../agent/bridge.ts';
import type { ConfiguredExtension } from '../../agent/extensions/extensions.ts';
import { createSession } from '../../agent/session/sessionCreation.ts';
import { acpDeleteSession, type Session } from '../../agent/session/sessions.ts';
import { createStore } from '../../lib/store.ts';
import { resolveWorkingDir } from '../../shell/config/workingDir.ts';
import type { AppEntry } from '../skills/appInstructions.ts';
import { applyExtensionDraft, type ExtensionDraft } from '../tools/extensionDraft.ts';

/** Whether the session of a new task is being made. The user may leave the home meanwhile. */
export const isCreatingTask = createStore(false);

/** Whether a task without a project gets a folder of its own. A remote agent could not use it. */
export const hasTaskWorkspaces = (): boolean => appConfig.get('NIMBREL_EXTERNAL_BACKEND') !== true;

/** A folder made for a task that then could not start; the next one takes it. */
let unusedWorkspace: string | undefined;

async function chooseFolder(folder: string): Promise<string> {
  if (folder || !hasTaskWorkspaces()) return resolveWorkingDir(folder);
  return (unusedWorkspace ??= await desktopBridge.createTaskWorkspace());
}

export interface NewTask {
  /** Empty for a task without a project. */
  readonly folder: string;
  /** Without one the new session keeps its own. */
  readonly policy?: ComposerAccessPolicy;
  /** The enabled ones come along, unless the user has chosen others. */
  readonly extensions: readonly ConfiguredExtension[];
  readonly extensionDraft: ExtensionDraft | undefined;
  readonly app: AppEntry | null;
  /** The first message. */
  readonly message: string;
}

/** Makes the session of a new task, with its access set before anything is said in it. */
export async function createTask(task: NewTask): Promise<Session> {
  const { folder, policy, extensions, extensionDraft, app, message } = task;
  const chosen = extensionDraft && applyExtensionDraft(extensions, extensionDraft);
  const enabled = chosen ?? extensions.filter((extension) => extension.enabled);
  const names = policy?.ask ? [] : enabled.map(({ name }) => name);
  const recipeDeeplink = app
    ? await (await import('./appRecipe.ts')).encodeAppRecipe(app, message, names)
    : undefined;
  const session = await createSession(await chooseFolder(folder), {
    extensionConfigs: policy?.ask ? [] : chosen,
    allExtensions: extensions,
    recipeDeeplink,
    isOwnRecipe: true,
  });
  try {
    const ready = policy ? await applyComposerAccess(session, policy, enabled) : session;
    unusedWorkspace = undefined;
    return ready;
  } catch (error) {
    await acpDeleteSession(session.id).catch(() => undefined);
    throw error;
  }
}
