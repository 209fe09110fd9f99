import {
  applyComposerAccess,
  type ComposerAccessPolicy,
  FullAccessRefusedError,
} from '../../agent/decisions/accessMode.ts';
import { appConfig, desktopBridge } from '../../agent/bridge.ts';
import type { ConfiguredExtension, ExtensionConfig } from '../../agent/extensions/extensions.ts';
import { createSession } from '../../agent/session/sessionCreation.ts';
import { acpDeleteSession, type Session } from '../../agent/session/sessions.ts';
import { createStore } from '../../lib/store.ts';
import { resolveWorkingDir } from '../../shell/config/workingDir.ts';
import { showErrorToast } from '../../shell/toasts/toasts.ts';
import { startedInReview } from '../access/accessDefaults.ts';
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

/** Has `make` begin a chat in this project, or in a folder of its own when there is none. */
export async function inTaskFolder(
  folder: string,
  make: (workingDir: string) => Promise<Session>,
): Promise<Session> {
  const session = await make(await chooseFolder(folder));
  unusedWorkspace = undefined;
  return session;
}

export interface NewTask {
  /** Empty for a task without a project. */
  readonly folder: string;
  /** Undefined when the new session keeps the access that it begins with. */
  readonly policy?: ComposerAccessPolicy;
  /** The enabled ones come along, unless the user has chosen others. */
  readonly extensions: readonly ConfiguredExtension[];
  readonly extensionDraft: ExtensionDraft | undefined;
  readonly app: AppEntry | null;
  readonly message: string;
}

/** The projects whose user knows that they have no full access. Each chat shows its access anyway. */
const toldOfReview = new Set<string>();

/** Where a tool has to be asked about, the chat begins in review instead of with full access. */
async function giveAccess(
  session: Session,
  folder: string,
  policy: ComposerAccessPolicy,
  enabled: readonly ExtensionConfig[],
): Promise<Session> {
  try {
    return await applyComposerAccess(session, policy, enabled);
  } catch (error) {
    if (!(error instanceof FullAccessRefusedError)) throw error;
    startedInReview.add(session.id);
    if (!toldOfReview.has(folder)) {
      toldOfReview.add(folder);
      showErrorToast({
        title: '未启用完全访问',
        msg: '有工具设为执行前询问或已禁用，当前会话仍需审核。',
      });
    }
    return { ...session, nimbrel_mode: 'approve' };
  }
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
  return inTaskFolder(folder, async (workingDir) => {
    const session = await createSession(workingDir, {
      // An app comes as a recipe, which would leave the choice to the agent.
      extensionConfigs: policy?.ask ? [] : app ? enabled : chosen,
      allExtensions: extensions,
      recipeDeeplink,
      isOwnRecipe: true,
    });
    try {
      return policy ? await giveAccess(session, folder, policy, enabled) : session;
    } catch (error) {
      await acpDeleteSession(session.id).catch(() => undefined);
      throw error;
    }
  });
}
