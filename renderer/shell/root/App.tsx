import { Suspense, useEffect, useEffectEvent, useState } from 'react';
import { HashRouter, Navigate, Route, Routes, useLocation, useNavigate } from 'react-router';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import { listenPlatformEvents, serveHandOvers } from '../../agent/connection/agentRequests.ts';
import { appEvents, listenAppEvent } from '../../agent/appEvents.ts';
import { serveKnowledgeRequests } from '../../agent/conversation/chatController.ts';
import { acpDeleteSession, acpListSessions } from '../../agent/session/sessions.ts';
import { startNewSession } from '../../agent/session/sessionCreation.ts';
import { pairSessionPath, type SetView } from '../../agent/views.ts';
import { refusedTexts } from '../../lib/localTexts.ts';
import { followBillingChanges } from '../../account/billingChanges.ts';
import { askAheadForAccount } from '../../account/sign-in/onboarding.ts';
import { followSessions } from '../../sessions/followSessions.ts';
import {
  describeForMember,
  matchKnowledgeRequest,
} from '../../team/knowledge/knowledgeRequests.ts';
import {
  activeSessions,
  askToDropDeletedChat,
  followActiveSessions,
  isAbandonedSession,
} from '../navigation/activeSessions.ts';
import { ChatProvider, emptyChat } from '../navigation/ChatContext.tsx';
import { useConfig } from '../config/ConfigContext.tsx';
import { defineMessages, useIntl } from '../i18n.ts';
import { FatalErrorScreen } from '../failures/FatalErrorScreen.tsx';
import { NavigationProvider } from '../navigation/NavigationContext.tsx';
import { hasUnsavedEdits, useHasUnsavedEdits } from '../navigation/unsavedEdits.ts';
import { ThemeProvider } from '../theme/ThemeProvider.tsx';
import { ToastContainer } from '../toasts/ToastContainer.tsx';
import { startFailureTitle } from '../failures/startFailure.ts';
import { showErrorToast, showExtensionLoadResults, toast, toastService } from '../toasts/toasts.ts';
import { useSetView } from '../navigation/useSetView.ts';
import { AppLayoutContent } from './AppLayout.tsx';
import { followCore, sendReady, type WindowActions } from './coreNotifications.ts';
import { guardPage } from './pageGuards.ts';
import { useLiveVoiceOnlyInChats } from './routeProps.ts';
import { routes, screens } from './screens.tsx';
import { inTaskFolder } from '../../composer/home/newTask.ts';
import { hasUnsentLists } from '../../composer/lastingLists.ts';
import { answerVideoReads } from '../../composer/video/videoAttachments.ts';
import { useLiveVoice } from '../../composer/liveVoice/useLiveVoice.ts';

serveKnowledgeRequests(matchKnowledgeRequest);
serveHandOvers(describeForMember);

const messages = defineMessages({
  notSaved: { id: 'storage.notSaved', defaultMessage: 'This change was not saved' },
  notSavedHint: {
    id: 'storage.notSavedHint',
    defaultMessage:
      'The storage on this computer is full, so the change will be gone after a restart. Delete tasks or publishing drafts that you no longer need, then try again.',
  },
});

function sessionInAddress(search: string): string | null {
  return new URLSearchParams(search).get('resumeSessionId');
}

/** Sessions that were opened long ago and never used go, whatever comes of it. */
async function dropAbandonedSessions(search: string): Promise<void> {
  const { sessions } = await acpListSessions();
  const inUse = new Set([
    sessionInAddress(search),
    ...activeSessions.get().map((session) => session.sessionId),
  ]);
  const now = Date.now();
  const abandoned = sessions.filter((item) => isAbandonedSession(item, now) && !inUse.has(item.id));
  await Promise.allSettled(
    abandoned.map(async ({ id }) => {
      if (!(await hasUnsentLists(id))) await acpDeleteSession(id);
    }),
  );
}

let isAsking = false;

/** A second press while the chat is made would pay for a second answer. */
async function askAgent(hint: string, setView: SetView): Promise<void> {
  if (isAsking) return;
  isAsking = true;
  try {
    await inTaskFolder('', (folder) => startNewSession(hint, setView, folder));
  } catch (error) {
    toastService.error({ title: startFailureTitle(), msg: getErrorMessage(error) });
  } finally {
    isAsking = false;
  }
}

/** Joins the window with the core and the agent. Returns the fatal error, if there is one. */
function useWindow(): string {
  const [fatalError, setFatalError] = useState('');
  const navigate = useNavigate();
  const location = useLocation();
  const { getExtensions } = useConfig();
  const { formatMessage } = useIntl();

  const currentRoute = useEffectEvent(() => location);
  const readExtensions = useEffectEvent(() => getExtensions(true));
  const go = useEffectEvent<WindowActions['navigate']>((route, options) => {
    void navigate(route, options);
  });
  const leaveDeletedSession = useEffectEvent(async (sessionId: string) => {
    const isShown = sessionInAddress(location.search) === sessionId;
    if (hasUnsavedEdits(sessionId) && !(await askToDropDeletedChat(sessionId))) {
      await navigate(pairSessionPath(sessionId), { replace: isShown });
    } else if (isShown) await navigate('/', { replace: true });
  });

  const tellRefusedText = useEffectEvent(() => {
    const title = formatMessage(messages.notSaved);
    showErrorToast(
      { title, msg: formatMessage(messages.notSavedHint) },
      { toastId: 'storage', autoClose: 15_000 },
    );
  });

  useEffect(() => {
    const actions: WindowActions = {
      navigate: (route, options) => go(route, options),
      currentRoute: () => currentRoute(),
      extensions: () => readExtensions(),
      showFatalError: setFatalError,
    };
    const stops = [
      followActiveSessions(),
      followSessions(),
      followBillingChanges(),
      listenAppEvent(
        appEvents.SESSION_DELETED,
        ({ sessionId }) => void leaveDeletedSession(sessionId),
      ),
      listenAppEvent(appEvents.SESSION_EXTENSIONS_LOADED, ({ results }) =>
        showExtensionLoadResults(results),
      ),
      listenPlatformEvents(),
      refusedTexts.subscribe(() => tellRefusedText()),
      guardPage(),
    ];
    if (window.desktopBridge) {
      stops.push(followCore(actions));
      answerVideoReads();
    }
    sendReady(actions);
    dropAbandonedSessions(currentRoute().search).catch(() => undefined);
    return () => stops.forEach((stop) => stop());
  }, []);

  return fatalError;
}

function AppInner() {
  const fatalError = useWindow();
  const setView = useSetView();
  const talkingIn = useLiveVoice();
  const [chat, setChat] = useState(emptyChat);
  const { pathname } = useLocation();
  const isAppWindow = pathname === '/standalone-app';

  // That screen takes the place of the chats, and so of their edits: those come first.
  const hasEdits = useHasUnsavedEdits();
  const areChatsLost = fatalError !== '' && !hasEdits;
  useLiveVoiceOnlyInChats(talkingIn, areChatsLost);
  useEffect(() => {
    if (fatalError && hasEdits) toast.error('程序出现错误，请先保存正在编辑的文件。');
  }, [fatalError, hasEdits]);
  if (areChatsLost) return <FatalErrorScreen error={fatalError} />;
  return (
    <>
      {!isAppWindow && <screens.UpdateReadyPrompt />}
      <screens.ConnectorDialogHost />
      <ToastContainer
        onAskAgent={(hint) => void askAgent(hint, setView)}
        isBesideChat={pathname === '/' || pathname === '/pair'}
      />
      <screens.ExtensionInstallModal />
      <screens.RecipeWarningModalHost />
      <screens.RecipeParameterModalHost />
      <div className="relative flex h-full flex-col bg-background-secondary">
        <div className="ov-drag pointer-events-none absolute inset-x-0 top-0 h-12" />
        <div className="min-h-0 flex-1">
          <Suspense>
            <Routes>
              <Route path="standalone-app" element={<screens.StandaloneAppView />} />
              <Route
                path="/"
                element={
                  <screens.OnboardingGuard>
                    <ChatProvider
                      chat={chat}
                      setChat={setChat}
                      contextKey={pathname === '/extensions' ? 'extensions' : 'hub'}
                    >
                      <screens.PhoneChatAccessProvider>
                        <NavigationProvider>
                          <AppLayoutContent talkingIn={talkingIn} />
                        </NavigationProvider>
                      </screens.PhoneChatAccessProvider>
                    </ChatProvider>
                  </screens.OnboardingGuard>
                }
              >
                {Object.entries(routes).map(([path, Screen]) => (
                  <Route key={path} path={path} element={<Screen />} />
                ))}
                {/* An address that matched nothing would take the chats away, with their edits. */}
                <Route path="*" element={<Navigate to="/" replace />} />
              </Route>
            </Routes>
          </Suspense>
        </div>
      </div>
    </>
  );
}

askAheadForAccount();

/** Everything a window shows once it has started. */
export function App() {
  return (
    <ThemeProvider>
      <screens.FeaturesProvider>
        <screens.ModelAndProviderProvider>
          {/* A transition would wait for as long as an answer keeps arriving. */}
          <HashRouter useTransitions={false}>
            <AppInner />
          </HashRouter>
        </screens.ModelAndProviderProvider>
      </screens.FeaturesProvider>
    </ThemeProvider>
  );
}
