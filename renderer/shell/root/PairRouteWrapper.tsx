import { useEffect, useEffectEvent } from 'react';
import { useLocation, useNavigate, useSearchParams } from 'react-router';
import {
  getErrorMessage,
  isRecipeDeclinedError,
  isRecipeParameterScopesUnsupportedError,
  isRecipeParamsCancelledError,
} from '../../agent/connection/agentErrors.ts';
import { appEvents, sendAppEvent } from '../../agent/appEvents.ts';
import { acpChatSessionStore } from '../../agent/conversation/chatSessionStore.ts';
import { createSession } from '../../agent/session/sessionCreation.ts';
import { pairSessionPath } from '../../agent/views.ts';
import { inTaskFolder } from '../../composer/home/newTask.ts';
import { keptDraft } from '../../composer/input/drafts.ts';
import { keepFirstMessage } from '../../composer/sending/sendQueue.ts';
import { activeSessions, resolveSessionInitialMessage } from '../navigation/activeSessions.ts';
import { useConfig } from '../config/ConfigContext.tsx';
import { useStore } from '../../lib/store.ts';
import { startFailureTitle } from '../failures/startFailure.ts';
import { toastService } from '../toasts/toasts.ts';
import { recordUsageEvent } from '../usageEvents.ts';
import { resolveWorkingDir } from '../config/workingDir.ts';
import type { PairState } from './coreNotifications.ts';
import { finishWindowRecipe, takeWindowRecipe } from './windowRecipe.ts';

/** Messages that a creation was tried for; each is tried once. */
const tried = new WeakSet<object>();

/** A chat that already offers this text, which the user has not sent. */
function findOffered(text: string): string | undefined {
  return activeSessions
    .get()
    .find(
      ({ sessionId, initialMessage, noAutoSubmit }) =>
        noAutoSubmit &&
        initialMessage?.msg === text &&
        acpChatSessionStore.getSnapshot(sessionId)?.messages.length === 0 &&
        keptDraft(sessionId).get().startsWith(text),
    )?.sessionId;
}

function reportFailure(error: unknown): void {
  if (isRecipeDeclinedError(error) || isRecipeParamsCancelledError(error)) return;
  if (isRecipeParameterScopesUnsupportedError(error)) {
    toastService.error({ msg: getErrorMessage(error) });
    return;
  }
  console.error('Failed to create session:', error);
  recordUsageEvent('error');
  toastService.error({ title: startFailureTitle(), msg: getErrorMessage(error) });
}

/**
 * The chat route. The chats themselves are drawn by the layout; this sees to it that the one in the
 * address is among them, and creates it first when the window came with a message or a recipe.
 */
export function PairRouteWrapper() {
  const navigate = useNavigate();
  const [query] = useSearchParams();
  const location = useLocation();
  const state: PairState | null = location.state;
  const sessionId = query.get('resumeSessionId');
  const sessions = useStore(activeSessions);
  const { getExtensions } = useConfig();

  const create = useEffectEvent(async () => {
    const { initialMessage, noAutoSubmit, draftId } = state ?? {};
    if (initialMessage && tried.has(initialMessage)) return;
    const recipe = takeWindowRecipe();
    if (!initialMessage && !recipe) return;
    if (initialMessage) tried.add(initialMessage);
    const isOffered = noAutoSubmit === true && !recipe;
    try {
      const offered = isOffered && findOffered(initialMessage?.msg ?? '');
      if (offered) {
        await navigate(pairSessionPath(offered), { replace: true });
        if (draftId) window.desktopBridge.orvaneDraftReceipt(draftId, true);
        return;
      }
      const allExtensions = await getExtensions(true);
      const start = (workingDir: string) => createSession(workingDir, { ...recipe, allExtensions });
      // What another screen offers begins like a task of the home, without a project.
      const session = isOffered
        ? await inTaskFolder('', start)
        : await start(await resolveWorkingDir());
      const first = resolveSessionInitialMessage(session, initialMessage);
      sendAppEvent(appEvents.ADD_ACTIVE_SESSION, {
        sessionId: session.id,
        initialMessage: first && !noAutoSubmit ? await keepFirstMessage(session.id, first) : first,
        ...(noAutoSubmit === undefined ? {} : { noAutoSubmit }),
      });
      // This entry gives way: a step back to it would send the message again.
      await navigate(pairSessionPath(session.id), { replace: true });
      if (draftId) window.desktopBridge.orvaneDraftReceipt(draftId, true);
    } catch (error) {
      if (draftId) window.desktopBridge.orvaneDraftReceipt(draftId, false);
      reportFailure(error);
      // The message can be sent again from the home, which takes the place of an empty page.
      const home = keptDraft('home');
      if (initialMessage && !home.get()) {
        home.set(initialMessage.msg);
        home.isForeign.set(initialMessage.foreign === true);
      }
      await navigate('/', { replace: true });
    } finally {
      if (recipe) finishWindowRecipe();
    }
  });

  useEffect(() => {
    if (!sessionId) void create();
  }, [sessionId, state]);

  const active = sessions.find((entry) => entry.sessionId === sessionId);
  const isSent = active && !active.initialMessage && !query.has('shouldStartAgent');
  useEffect(() => {
    if (!sessionId || !isSent || !state?.initialMessage) return;
    // An entry with the message would send it again when the window is reloaded.
    const { initialMessage: _sent, ...rest } = state;
    void navigate(pairSessionPath(sessionId), { replace: true, state: rest });
  }, [sessionId, isSent, state, navigate]);

  useEffect(() => {
    if (!sessionId || sessions.some((entry) => entry.sessionId === sessionId)) return;
    const { initialMessage, noAutoSubmit } = state ?? {};
    sendAppEvent(appEvents.ADD_ACTIVE_SESSION, {
      sessionId,
      initialMessage,
      ...(noAutoSubmit === undefined ? {} : { noAutoSubmit }),
    });
  }, [sessionId, sessions, state]);

  return null;
}
