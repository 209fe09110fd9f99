import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useLocation } from 'react-router';
import { z } from 'zod';
import type { ComposerAccessPolicy } from '../../agent/decisions/accessMode.ts';
import { getErrorMessage, isRecipeDeclinedError } from '../../agent/connection/agentErrors.ts';
import { appEvents, sendAppEvent } from '../../agent/appEvents.ts';
import type { ConfiguredExtension } from '../../agent/extensions/extensions.ts';
import type { SetView } from '../../agent/views.ts';
import { findSorvelExtension } from '../../channels/sorvel/sorvelAccount.ts';
import { markSorvelSession } from '../../channels/sorvel/sorvelSessions.ts';
import { useStore } from '../../lib/store.ts';
import { LoadingIndicator } from '../../shell/LoadingIndicator.tsx';
import { useConfig } from '../../shell/config/ConfigContext.tsx';
import { startFailureTitle } from '../../shell/failures/startFailure.ts';
import { showErrorToast, toast } from '../../shell/toasts/toasts.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { recordUsageEvent } from '../../shell/usageEvents.ts';
import { getDefaultWorkingDir } from '../../shell/config/workingDir.ts';
import { ChatCard } from '../ChatCard.tsx';
import { ChatComposer, type NewChat } from '../ChatComposer.tsx';
import { keptDraft } from '../input/drafts.ts';
import { keptFiles } from '../attachments/droppedFiles.ts';
import { useAttachmentDropSurface } from '../attachments/dropSurface.ts';
import { attachFiles } from '../attachments/useFileDrop.ts';
import { insertText } from '../input/insertText.ts';
import { useComposition } from '../input/useComposition.ts';
import type { AppEntry } from '../skills/appInstructions.ts';
import { marketSkillSelection } from '../skills/catalogInstructions.ts';
import { keptSelections } from '../sending/keptSelections.ts';
import type { ComposerSubmission } from '../sending/messageAssembly.ts';
import { keepFirstMessage } from '../sending/sendQueue.ts';
import { setCurrentApp, useCurrentApp } from './currentApp.ts';
import { createTask, hasTaskWorkspaces, isCreatingTask, type NewTask } from './newTask.ts';
import { migrateDraftKnowledgeBindings } from '../../team/knowledge/knowledgeBindings.ts';
import { currentTeamScope } from '../../team/teamScope.ts';
import { projectAccessKey } from '../access/accessDefaults.ts';
import { adoptDraftTeam, readSessionTeam } from '../../team/sessionTeam.ts';
import { ProjectPicker } from '../../sessions/ProjectPicker.tsx';
import { noProjectGroupId, normalizeDirPath } from '../../sessions/sidebarState.ts';
import { SORVEL } from '../tools/extensionList.ts';
import { useNextChatTools } from '../tools/useNextChatTools.ts';
import { HomeStarters } from './HomeStarters.tsx';
import type { TaskStarter } from './taskStarters.ts';

/** Where a new task belongs; both are empty for one without a project. */
interface TaskPlace {
  /** A group of the sidebar. */
  readonly groupId: string;
  readonly folder: string;
}

/** What the sidebar passes along when it opens the screen for one of its groups. */
const taskPlace = z.object({ sidebarGroupId: z.string(), workingDir: z.string().catch('') });

function toTaskPlace(state: unknown): TaskPlace {
  const { success, data } = taskPlace.safeParse(state);
  if (success) return { groupId: data.sidebarGroupId, folder: data.workingDir };
  return { groupId: '', folder: hasTaskWorkspaces() ? '' : getDefaultWorkingDir() };
}

export interface NewTaskHomeProps {
  setView: SetView;
}

/** The screen on which every new chat begins. Nothing exists until its first message is sent. */
export function NewTaskHome(props: NewTaskHomeProps) {
  const app = useCurrentApp();
  const { extensionsList } = useConfig();
  const tools = useNextChatTools(useLocation().key, extensionsList);
  return <TaskHome app={app} {...(app?.id === 'sorvel' ? sorvelChat : tools)} {...props} />;
}

/** Chats of this app have only the tools of its service. */
const sorvelChat = {
  chooseTools: (extensions: readonly ConfiguredExtension[]) => {
    const own = findSorvelExtension(extensions);
    return {
      extensions: own?.enabled ? [own] : [],
      extensionDraft: { selectedNames: new Set([SORVEL]) },
    };
  },
  onCreated: markSorvelSession,
};

interface TaskHomeProps extends NewTaskHomeProps {
  app: AppEntry | null;
  /** Where its text, files and choices are kept; they outlive the screen. */
  homeName?: string;
  takesPending?: boolean;
  nextChatTools?: NewChat['tools'];
  /** The tools of the new session, from the latest list. */
  chooseTools: (
    extensions: readonly ConfiguredExtension[],
  ) => Pick<NewTask, 'extensions' | 'extensionDraft'>;
  onCreated?: (sessionId: string) => void;
  /** Shows the plain home screen, where that takes more than to choose no app. */
  onLeaveApp?: () => void;
}

export function TaskHome({
  setView,
  app,
  homeName = 'home',
  takesPending = true,
  nextChatTools,
  chooseTools,
  onCreated,
  onLeaveApp,
}: TaskHomeProps) {
  const location = useLocation();
  const { extensionsList, getExtensions } = useConfig();
  const input = useRef<HTMLTextAreaElement>(null);
  const composition = useComposition(input);
  const draft = keptDraft(homeName);
  const shownVisit = useShownVisit(location.key);
  const isCreating = useStore(isCreatingTask);
  /** The last text that a starter put into the box. */
  const starterText = useRef('');
  // The user may also ask for a new task on this very screen.
  useEffect(() => input.current?.focus(), [location.key]);
  const surface = useAttachmentDropSurface((files) => void attachFiles(homeName, files));
  const [choice, setChoice] = useState<{ visit: string } & TaskPlace>();
  // Each visit begins with the place that it came with.
  const place = choice?.visit === location.key ? choice : toTaskPlace(location.state);
  const { groupId, folder } = place;
  const choosePlace = (dir: string, group = normalizeDirPath(dir)) =>
    setChoice({ visit: location.key, folder: dir, groupId: group });

  async function startVoice(): Promise<void> {
    const visit = location.key;
    isCreatingTask.set(true);
    try {
      const chosen = chooseTools(await getExtensions(true));
      const session = await createTask({ folder, ...chosen, app, message: '' });
      onCreated?.(session.id);
      const sidebarGroupId = groupId || noProjectGroupId;
      sendAppEvent(appEvents.SESSION_CREATED, { session, sidebarGroupId });
      sendAppEvent(appEvents.ADD_ACTIVE_SESSION, { sessionId: session.id });
      if (shownVisit.current !== visit) return;
      const view = { disableAnimation: true, resumeSessionId: session.id, startLiveVoice: true };
      setView('pair', view);
    } catch (error) {
      tellFailure(error);
    } finally {
      isCreatingTask.set(false);
    }
  }

  async function create(
    submission: ComposerSubmission,
    policy: ComposerAccessPolicy,
  ): Promise<void> {
    const text = draft.get();
    const intake = keptFiles(homeName);
    const files = intake.files.get();
    const chosen = keptSelections(homeName);
    const selections = chosen.get();
    const team = readSessionTeam(null);
    const scope = currentTeamScope();
    const project = projectAccessKey(null, folder, groupId || noProjectGroupId);
    const visit = location.key;
    isCreatingTask.set(true);
    try {
      const session = await createTask({
        folder,
        policy,
        // Another window may have changed the extensions.
        ...chooseTools(await getExtensions(true)),
        app,
        message: submission.msg,
      });
      const { id: sessionId } = session;
      // Until the message is kept for the session, a reload finds it in this box.
      const initialMessage = await keepFirstMessage(sessionId, submission, () =>
        draft.taken.set(text),
      );
      onCreated?.(sessionId);
      adoptDraftTeam(team, sessionId);
      if (scope) migrateDraftKnowledgeBindings({ scope, project }, sessionId);
      sendAppEvent(appEvents.SESSION_CREATED, {
        session,
        sidebarGroupId: groupId || noProjectGroupId,
      });
      sendAppEvent(appEvents.ADD_ACTIVE_SESSION, { sessionId, initialMessage });
      // The chat has begun. To show it now would break off what is being composed.
      await composition.current;
      const isStaying = shownVisit.current !== visit;
      for (const { id } of files) intake.remove(id);
      // What was written since, and added to it, goes with its user.
      const { text: rest, isForeign } = draft.rest();
      draft.write(isStaying ? rest : '');
      const next = isStaying ? draft : keptDraft(sessionId);
      if (!isStaying) next.set(rest);
      next.isForeign.set(isForeign);
      if (chosen.get() === selections) chosen.set([]);
      // Who has asked for another new task stays here.
      if (isStaying) return;
      keptFiles(sessionId).restore(intake.files.get());
      intake.clear();
      setView('pair', { disableAnimation: true, resumeSessionId: sessionId, initialMessage });
    } catch (error) {
      tellFailure(error);
    } finally {
      draft.taken.set('');
      isCreatingTask.set(false);
    }
  }

  function selectStarter({ label, prompt, extension }: TaskStarter): void {
    const isMissing =
      extension && !extensionsList.some(({ name, enabled }) => enabled && name === extension);
    if (isMissing) {
      toast(
        <span className="flex items-center gap-2">
          请先开启“{label}”所需的技能
          <Button variant="outline" size="xs" onClick={() => setView('skills')}>
            去开启
          </Button>
        </span>,
      );
      return;
    }
    if (!input.current) return;
    // What stood there before can be brought back as after any other change.
    input.current.select();
    insertText(input.current, prompt);
    starterText.current = prompt;
  }

  function leaveApp(): void {
    // A starter that was not written on belongs to the app.
    if (draft.get() === starterText.current) draft.set('');
    setCurrentApp(null);
    input.current?.focus();
    onLeaveApp?.();
  }

  return (
    <div className="relative flex min-h-full flex-col pt-12" {...surface}>
      <div className="m-auto w-full max-w-[760px] px-6 pb-22">
        <HomeStarters
          app={app}
          leaveApp={leaveApp}
          selectStarter={selectStarter}
          disabled={isCreating}
        />
        <ChatCard className="mt-4">
          <ChatComposer
            sessionId={null}
            newChat={{
              place: homeName,
              folder,
              chooseFolder: choosePlace,
              groupId: groupId || noProjectGroupId,
              appSkill: app?.marketPrompt && {
                item: marketSkillSelection(app.marketPrompt),
                onRemove: leaveApp,
              },
              placeholder: app?.placeholder || undefined,
              tools: nextChatTools,
              takesPending,
              startVoice: () => void startVoice(),
              projectPicker: !app && (
                <ProjectPicker
                  groupId={groupId}
                  workingDir={folder}
                  disabled={isCreating}
                  onChoose={choosePlace}
                />
              ),
            }}
            inputRef={input}
            handleSubmit={(submission, policy) => {
              if (isCreating || !policy) return false;
              void create(submission, policy);
              return true;
            }}
          />
        </ChatCard>
      </div>
      {isCreating && (
        <div className="absolute bottom-2 left-4">
          <LoadingIndicator chatState="loadingConversation" />
        </div>
      )}
    </div>
  );
}

function tellFailure(error: unknown): void {
  // Who does not trust an app's instructions knows why nothing begins.
  if (isRecipeDeclinedError(error)) return;
  console.error('Failed to create session:', error);
  recordUsageEvent('error');
  showErrorToast({ title: startFailureTitle(), msg: getErrorMessage(error) });
}

/**
 * Holds the visit to the screen that goes on; nothing once the screen has gone. Known as soon as
 * another screen stands there: a chat that is ready before its first picture would take its place.
 */
function useShownVisit(visit: string): RefObject<string | undefined> {
  const shownVisit = useRef<string>(undefined);
  useLayoutEffect(() => {
    shownVisit.current = visit;
    return () => {
      shownVisit.current = undefined;
    };
  }, [visit]);
  return shownVisit;
}
