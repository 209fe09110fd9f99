/*
 * Shows one agent session and lets the user act on it. useChatStream supplies the messages, the
 * session and the state, which go down to the scrolling conversation, the dock and the phone
 * panel; sending, stopping and answering go back through handlers of the same stream. The view
 * itself holds the refs to the scroll area and the text box, so that sending can scroll down and
 * quoting or stopping can move the focus. A load error takes the place of the conversation, and a
 * sub-agent's session has a notice where others have the composer.
 */
import { CircleAlert } from 'lucide-react';
import {
  memo,
  type ReactNode,
  type RefObject,
  startTransition,
  useCallback,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react';
import { useLocation, useNavigate } from 'react-router';
import { isAcpReconnecting, subscribeAcpReconnecting } from '../agent/connection/acpConnection.ts';
import { appEvents, type InitialMessage, listenAppEvent } from '../agent/appEvents.ts';
import { keepAsWords } from '../../shared/skillSections.ts';
import { getElicitationPart, type Message } from '../agent/message.ts';
import { ChatCard } from '../composer/ChatCard.tsx';
import { ChatComposer } from '../composer/ChatComposer.tsx';
import { useAttachmentDropSurface } from '../composer/attachments/dropSurface.ts';
import { attachFiles } from '../composer/attachments/useFileDrop.ts';
import { addQuote, keptDraft } from '../composer/input/drafts.ts';
import { keptQueue } from '../composer/sending/sendQueue.ts';
import { explainSystemErrors } from '../shell/failures/systemErrors.ts';
import { resolveSessionInitialMessage } from '../shell/navigation/activeSessions.ts';
import type { ChatRecord } from '../shell/navigation/ChatContext.tsx';
import { classes } from '../shell/classes.ts';
import { SearchView } from '../shell/find/SearchView.tsx';
import { defineMessages, useIntl } from '../shell/i18n.ts';
import { Button } from '../shell/ui/Button.tsx';
import { EmptyState } from '../shell/ui/EmptyState.tsx';
import { WorkspacePanel } from '../workspace/WorkspacePanel.tsx';
import { AppMessageCard } from './apps/AppMessageCard.tsx';
import {
  ConversationScrollArea,
  type ConversationScrollHandle,
} from './ConversationScrollArea.tsx';
import { ElicitationRequestCard } from './decisions/ElicitationRequestCard.tsx';
import { delegationViews } from './delegation/delegationViews.tsx';
import { EmployeeStrip } from './employee/EmployeeStrip.tsx';
import { useSpeaker } from './employee/useSpeaker.ts';
import { employeeOfSession } from '../team/employeeSessions.ts';
import { useLastActivity } from '../agent/conversation/liveSession.ts';
import { MarkdownContent } from './markdown/MarkdownContent.tsx';
import { atFirstUse } from '../lib/atFirstUse.tsx';
import { useStore } from '../lib/store.ts';
import { usePhoneSharePanelOpen } from '../phone/sharing/phoneLinks.ts';
import { PhoneSyncedMessages } from '../phone/sharing/PhoneSyncedMessages.tsx';
import { MessageList } from './messages/MessageList.tsx';
import { QuoteButton } from './QuoteButton.tsx';
import { RecipeActivities } from './recipes/RecipeActivities.tsx';
import { RecipeHeader } from './recipes/RecipeHeader.tsx';
import { SessionActionsHeader } from './header/SessionActionsHeader.tsx';
import { StallIndicator } from './StallIndicator.tsx';
import { SubagentSessionNotice } from './SubagentSessionNotice.tsx';
import { ToolApprovalCard } from './decisions/ToolApprovalCard.tsx';
import { useChatStream } from './useChatStream.ts';
import { useInitialMessage } from './useInitialMessage.ts';
import { useSessionSignals } from './useSessionSignals.ts';

const baseChatMessages = defineMessages({
  failedToLoadSession: {
    id: 'baseChat.failedToLoadSession',
    defaultMessage: 'Failed to Load Session',
  },
  retry: { id: 'baseChat.retry', defaultMessage: 'Retry' },
  goHome: { id: 'baseChat.goHome', defaultMessage: 'Go home' },
  reconnecting: {
    id: 'baseChat.reconnecting',
    defaultMessage: 'Connection lost. Reconnecting…',
  },
});

const SCROLL_DELAY_MS = 200;

const PhoneSharePanel = atFirstUse(() =>
  import('../phone/sharing/PhoneSharePanel.tsx').then((module) => module.PhoneSharePanel),
);

/**
 * Derived from the hook, so that the parts below follow any change in what it returns.
 */
type Stream = ReturnType<typeof useChatStream>;

/**
 * Loading a conversation does not count as work, whereas every other state except idle does,
 * restartingAgent included.
 */
const isWorking = (state: Stream['chatState']) =>
  state !== 'idle' && state !== 'loadingConversation';

/** The newest question of the agent that nobody has answered. */
function findOpenQuestion(messages: readonly Message[]) {
  // Going backwards finds the newest one first. Answered and cancelled questions are passed over,
  // so an older open question comes up again once the newer ones are settled.
  for (let index = messages.length - 1; index >= 0; index--) {
    const question = getElicitationPart(messages[index]!);
    if (question && !question.data.isSubmitted && !question.data.isCancelled) return question;
  }
  return undefined;
}

interface ActivityLineProps {
  sessionId: string;
  stream: Stream;
  onStopped: () => void;
}

/**
 * Subscribes to the last activity in a component of its own, so that a change of it draws this
 * line again without by itself drawing the conversation.
 */
function ActivityLine({ sessionId, stream, onStopped }: ActivityLineProps) {
  const lastActivity = useLastActivity(sessionId);
  const isReconnecting = useSyncExternalStore(subscribeAcpReconnecting, isAcpReconnecting);
  // Silence is expected while the connection is down or a question waits for the user. The
  // indicator then gets no time of a last activity, and so has nothing to measure a stall from.
  const isPaused = isReconnecting || findOpenQuestion(stream.messages) !== undefined;
  return (
    <StallIndicator
      key={sessionId}
      chatState={stream.chatState}
      message={stream.progressMessage}
      messages={stream.messages}
      lastActivityAt={isPaused ? undefined : lastActivity}
      onStop={() => {
        stream.stopStreaming();
        onStopped();
      }}
    />
  );
}

interface ConversationProps {
  sessionId: string;
  stream: Stream;
  scroll: RefObject<ConversationScrollHandle | null>;
  onScrolledChange: (isScrolled: boolean) => void;
  quote: (text: string) => void;
  /** Called when the button that ended a turn has gone with it. */
  focusInput: () => void;
}

/** Everything that scrolls. */
function Conversation({
  sessionId,
  stream,
  scroll,
  onScrolledChange,
  quote,
  focusInput,
}: ConversationProps) {
  const { session, messages, chatState, isInTurn } = stream;
  const column = useRef<HTMLDivElement>(null);
  const recipe = session?.recipe;
  // For an employee's session the recipe's title is left out of the scrolling part, and with it
  // the offset that keeps the search bar below that title.
  const employee = employeeOfSession(sessionId);
  // A sub-agent's session can be read but not steered: the recipe's activities, the editing of
  // messages, the messages from the phone and the quote button are all withheld from it.
  const isSubagent = session?.session_type === 'sub_agent';
  // The activity line and the streaming mark follow different rules. While a conversation loads,
  // the state is not idle, so the line shows, but no message counts as streaming; during
  // restartingAgent it is the same. A message streams only within a turn and in a working state
  // other than that one.
  return (
    <ConversationScrollArea
      ref={scroll}
      className="min-h-0 flex-1"
      onScrolledChange={onScrolledChange}
    >
      <div className="relative mx-auto w-full max-w-[808px] px-6 pt-2 pb-3">
        {recipe?.title && !employee && (
          <div className="sticky top-0 z-10">
            <RecipeHeader title={recipe.title} />
          </div>
        )}
        {recipe && !isSubagent && (
          <RecipeActivities
            activities={recipe.activities}
            append={(msg) => {
              const submission = { msg: keepAsWords(msg), images: [], foreign: true } as const;
              // The view goes to the end only if the stream gives a truthy answer to the
              // submission; otherwise the reader keeps the present place.
              if (stream.handleSubmit(submission)) scroll.current?.scrollToBottom();
            }}
          />
        )}
        {(messages.length > 0 || recipe) && (
          // The bar for finding stays below the recipe's name.
          <SearchView className={recipe?.title && !employee ? '[&>search]:top-9' : ''}>
            <div ref={column}>
              <MessageList
                sessionId={sessionId}
                messages={messages}
                toolCallNotifications={stream.notifications}
                isStreamingMessage={
                  isInTurn && isWorking(chatState) && chatState !== 'restartingAgent'
                }
                onMessageUpdate={isSubagent ? undefined : stream.onMessageUpdate}
                submitElicitationResponse={stream.submitElicitationResponse}
                hidePendingElicitation
                employee={employee}
                runsElsewhere={session?.runs_elsewhere}
              />
            </div>
          </SearchView>
        )}
        {chatState !== 'idle' && (
          <ActivityLine sessionId={sessionId} stream={stream} onStopped={focusInput} />
        )}
        {!isSubagent && (
          <PhoneSyncedMessages sessionId={sessionId} messages={messages} quote={quote} />
        )}
        {!isSubagent && <QuoteButton column={column} quote={quote} />}
      </div>
    </ConversationScrollArea>
  );
}

interface PhoneSharePanelSlotProps {
  sessionId: string;
  stream: Stream;
  quote: (text: string) => void;
}

/**
 * Reads for itself whether the panel is open, so that opening or closing it need not draw the
 * whole view again.
 */
function PhoneSharePanelSlot({ sessionId, stream, quote }: PhoneSharePanelSlotProps) {
  const isOpen = usePhoneSharePanelOpen(sessionId);
  const { session, messages, activeRunId, chatState } = stream;
  // The key below needs the project and the directory of the session, so nothing is drawn until
  // that is loaded.
  if (!isOpen || !session) return null;
  // A change of session, project or working directory changes the key. React then mounts a new
  // panel, and no local state of the old one is carried over.
  return (
    <PhoneSharePanel
      key={`${sessionId} ${session.project_id} ${session.working_dir}`}
      session={session}
      messages={messages}
      isChatBusy={Boolean(activeRunId) || chatState !== 'idle'}
      quote={quote}
    />
  );
}

/**
 * The message list is told to hide pending questions, so the open one is answered here, in the
 * dock. Its id is the key: when the next question takes its place, the form starts afresh instead
 * of keeping what was entered for the former one.
 */
function OpenQuestion({ stream }: { stream: Stream }) {
  const question = findOpenQuestion(stream.messages);
  if (!question) return null;
  return (
    <div
      key={question.data.id}
      data-question-form
      className="min-h-0 overflow-y-auto border-b bg-attention"
    >
      <ElicitationRequestCard
        compact
        actionRequiredContent={question}
        isCancelledMessage={false}
        isClicked={false}
        onSubmit={stream.submitElicitationResponse}
      />
    </div>
  );
}

function Dock({ isReconnecting, children }: { isReconnecting: boolean; children: ReactNode }) {
  const { formatMessage } = useIntl();
  const { state } = useLocation();
  // The state of a location is null unless a navigation has set it, and can then hold anything.
  // Only a literal true turns the fading in off.
  const isStill = state?.disableAnimation === true;
  return (
    <div className="ov-dock flex flex-col">
      <div className="mx-auto flex min-h-0 w-full max-w-[808px] flex-col px-6 pb-4">
        {isReconnecting && (
          <output className="block pb-2 text-xs text-text-warning">
            {formatMessage(baseChatMessages.reconnecting)}
          </output>
        )}
        <div className={classes('flex min-h-0 flex-col', !isStill && 'ov-fade-in')}>{children}</div>
      </div>
    </div>
  );
}

interface LoadErrorProps {
  error: string;
  retry: () => void;
}

function LoadError({ error, retry }: LoadErrorProps) {
  const { formatMessage } = useIntl();
  // Going home leaves the session, while the retry stays in place and has the stream load it
  // again.
  const navigate = useNavigate();
  return (
    <EmptyState
      icon={CircleAlert}
      title={formatMessage(baseChatMessages.failedToLoadSession)}
      className="h-full content-center"
      actions={
        <>
          <Button size="sm" variant="outline" onClick={() => void navigate('/')}>
            {formatMessage(baseChatMessages.goHome)}
          </Button>
          <Button size="sm" onClick={retry}>
            {formatMessage(baseChatMessages.retry)}
          </Button>
        </>
      }
    >
      {explainSystemErrors(error)}
    </EmptyState>
  );
}

// Stands apart from the view, which would be drawn again out of sight with each new address.
function InitialMessageSender(props: Parameters<typeof useInitialMessage>[0]) {
  useInitialMessage(props);
  return null;
}

interface ChatSessionViewProps {
  setChat: (chat: ChatRecord) => void;
  sessionId: string;
  /** It is sent, or offered in the composer, when the session is empty. */
  initialMessage?: InitialMessage | undefined;
  /**
   * An initial message for an empty session is then offered in the composer and not sent on its
   * own.
   */
  noAutoSubmit?: boolean | undefined;
  /** The session is on the screen; others go on out of sight. */
  isActiveSession: boolean;
}

/** One session of the agent: the conversation with the composer under it. */
export const ChatSessionView = memo(function ChatSessionView({
  setChat,
  sessionId,
  initialMessage,
  noAutoSubmit = false,
  isActiveSession,
}: ChatSessionViewProps) {
  const stream = useChatStream(sessionId);
  const { session, messages, chatState, sessionLoadError } = stream;
  useSessionSignals({ sessionId, messages, chatState, sessionLoadError });
  // Serves the notice in the dock and holds back automatic sending; the activity line has its own
  // subscription.
  const isReconnecting = useSyncExternalStore(subscribeAcpReconnecting, isAcpReconnecting);
  const scroll = useRef<ConversationScrollHandle>(null);
  const input = useRef<HTMLTextAreaElement>(null);
  // Set by the scroll area. The header's lower border is transparent until content has gone behind
  // the upper edge.
  const [isScrolled, setScrolled] = useState(false);

  const isEmpty = messages.length === 0;
  const name = session?.name;
  // An effect event reads the newest messages and recipe without making the effect depend on them.
  // The record is therefore published when the session comes on the screen or its name changes,
  // and not with each message that streams in.
  const publish = useEffectEvent((shownName: string) =>
    setChat({ messages, recipe: session?.recipe, sessionId, name: shownName }),
  );
  useEffect(() => {
    // The conversation is painted first, then whatever shows its name.
    if (isActiveSession && name) startTransition(() => publish(name));
  }, [isActiveSession, name]);
  useEffect(() => {
    // Sessions out of sight stay mounted, so without this check each of them would scroll on the
    // same event.
    if (!isActiveSession) return;
    let timer: ReturnType<typeof setTimeout>;
    const stop = listenAppEvent(appEvents.SCROLL_CHAT_TO_BOTTOM, () => {
      // The ref is read when the time is up, not when the event arrives. If a load error has
      // removed the scroll area by then, nothing happens.
      timer = setTimeout(() => scroll.current?.scrollToBottom(), SCROLL_DELAY_MS);
    });
    return () => {
      // Before the first event there is no timer yet; clearTimeout accepts undefined and does
      // nothing.
      clearTimeout(timer);
      stop();
    };
  }, [isActiveSession]);

  // The offer below needs a loaded session without messages and an empty queue. The initial
  // message is passed to it only under noAutoSubmit; in the other case InitialMessageSender deals
  // with it, and offering it too would show the user a text that is being sent.
  const isWaiting = useStore(keptQueue(sessionId).state, ({ messages: { length } }) => length > 0);
  // What has come back unsent waits above the text box: offered in it as well, it would go twice.
  const offered =
    session && isEmpty && !isWaiting
      ? resolveSessionInitialMessage(session, noAutoSubmit ? initialMessage : undefined)
      : undefined;
  const speaker = useSpeaker(sessionId, session?.recipe?.title);
  // Built once because two branches use it: it stands above the load error as well as above the
  // conversation. Without a speaker there is no strip in either.
  const employeeStrip = speaker && (
    <EmployeeStrip
      speaker={speaker}
      hasFailed={Boolean(sessionLoadError)}
      isAsking={findOpenQuestion(messages) !== undefined}
      hasRun={Boolean(stream.activeRunId)}
      chatState={chatState}
      last={messages.at(-1)}
    />
  );
  // Also true while the session is still undefined, so the composer is there during loading and
  // gives way to the notice only when the session turns out to be a sub-agent's.
  const hasComposer = session?.session_type !== 'sub_agent';
  const attach = (files: readonly File[]) => void attachFiles(sessionId, files);
  // The second argument switches the surface off where there is no composer to show the files.
  const surface = useAttachmentDropSurface(attach, !hasComposer);
  // Keeps its identity until the session changes. The text goes into the draft kept for this
  // session, and the focus follows a frame later, when the composer has had time to draw it; with
  // no text box on the screen the focus stays where it is.
  const quote = useCallback(
    (text: string) => {
      addQuote(keptDraft(sessionId), text);
      requestAnimationFrame(() => input.current?.focus());
    },
    [sessionId],
  );
  // InitialMessageSender stands outside the branch for load errors and so stays mounted through
  // both. It may not send while reconnecting, nor into an empty session under noAutoSubmit; with
  // three messages already there, noAutoSubmit no longer holds it back. The panel counts as
  // running with an active run even if the chat state is idle, and gets no way to quote or attach
  // where the composer is missing.
  return (
    <WorkspacePanel
      sessionId={sessionId}
      root={session?.working_dir ?? ''}
      messages={messages}
      running={Boolean(stream.activeRunId) || isWorking(chatState)}
      isOnScreen={isActiveSession}
      quote={hasComposer ? quote : undefined}
      attach={hasComposer ? (file) => attach([file]) : undefined}
      dropSurface={surface}
      Markdown={MarkdownContent}
      delegationViews={delegationViews}
    >
      <InitialMessageSender
        sessionId={sessionId}
        session={session}
        messageCount={messages.length}
        chatState={chatState}
        initialMessage={initialMessage}
        canAutoSubmit={!isReconnecting && !(noAutoSubmit && isEmpty)}
        handleSubmit={stream.handleSubmit}
      />
      {sessionLoadError ? (
        <div className="flex h-full flex-col">
          {employeeStrip && <div className="pt-12">{employeeStrip}</div>}
          <LoadError error={sessionLoadError} retry={stream.retrySessionLoad} />
        </div>
      ) : (
        <div className="relative flex h-full min-h-0 flex-col">
          {isActiveSession && hasComposer && (
            <PhoneSharePanelSlot sessionId={sessionId} stream={stream} quote={quote} />
          )}
          <SessionActionsHeader
            session={session}
            onSessionChange={stream.updateSession}
            className={classes('border-b', !isScrolled && 'border-transparent')}
          />
          {employeeStrip}
          <Conversation
            sessionId={sessionId}
            stream={stream}
            scroll={scroll}
            onScrolledChange={setScrolled}
            quote={quote}
            focusInput={() => input.current?.focus()}
          />
          <Dock isReconnecting={isReconnecting}>
            {!hasComposer ? (
              <SubagentSessionNotice
                refreshing={chatState === 'loadingConversation'}
                onRefresh={stream.refreshSession}
              />
            ) : (
              // A long question gives way to what is written, and both to some of the conversation. What
              // is written gives way to an approval; all buttons stay in the window.
              <ChatCard className="flex flex-col has-data-question-form:max-h-[max(100vh-10rem,18rem)]">
                <div data-open-question className="flex min-h-0 flex-col">
                  <ToolApprovalCard messages={messages} sessionId={sessionId} />
                </div>
                <div data-open-question="own" className="ov-question-part flex flex-col">
                  <OpenQuestion stream={stream} />
                  <AppMessageCard sessionId={sessionId} isBusy={isWorking(chatState)} />
                </div>
                <ChatComposer
                  sessionId={sessionId}
                  inputRef={input}
                  composerActive={isActiveSession}
                  handleSubmit={stream.handleSubmit}
                  onSentNow={() => scroll.current?.scrollToBottom()}
                  onSteerQueuedMessage={stream.onSteerQueuedMessage}
                  offered={offered}
                />
              </ChatCard>
            )}
          </Dock>
        </div>
      )}
    </WorkspacePanel>
  );
});
