/*
 * Binds one text box to a draft store and decides, for Enter and for the send button alike,
 * whether the text is submitted at once or put in the session's queue. Typing goes from the text
 * box into the draft, and the component around it follows only whether there is something to send.
 * After every render the queue receives the current state and callbacks, so that it can act on
 * waiting messages itself. A chat without a session has no queue: its text is submitted directly
 * and stays in the draft. The button at the end of the bar depends on the run, the chat state and
 * whether there is text.
 */
import { Square } from 'lucide-react';
import {
  type ComponentProps,
  type KeyboardEvent,
  type ReactNode,
  type Ref,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useRef,
} from 'react';
import { REVIEW } from '../agent/accessMode.ts';
import type { ChatState } from '../agent/chatSessionStore.ts';
import { useModelSwitchState } from '../agent/promptAttempts.ts';
import { defineMessages, useIntl } from '../shell/i18n.ts';
import { isComposing } from '../shell/keys.ts';
import { useStore } from '../shell/store.ts';
import { ComposerTextarea } from './ComposerTextarea.tsx';
import { type Draft, keptDraft } from './drafts.ts';
import { InputHistory } from './inputHistory.ts';
import { matchInterruption } from './interruptions.ts';
import {
  composeMessage,
  type ComposerSubmission,
  hasContent,
  historyEntry,
  type MessageAttachment,
  type SubmitMessage,
  toSubmission,
} from './messageAssembly.ts';
import { MessageQueue } from './MessageQueue.tsx';
import { RunPauseButton } from './RunPauseButton.tsx';
import { SendButton } from './SendButton.tsx';
import { keptQueue } from './sendQueue.ts';
import { useInputBrowsing } from './useInputBrowsing.ts';
import { useTypeToFocus } from './useTypeToFocus.ts';

const messages = defineMessages({
  restartingSession: {
    id: 'chatInput.restartingSession',
    defaultMessage: 'Restarting session...',
  },
  typeMessage: { id: 'chatInput.typeMessage', defaultMessage: 'Type a message to send' },
  send: { id: 'chatInput.send', defaultMessage: 'Send' },
  waitingForCancellation: {
    id: 'chatInput.waitingForCancellation',
    defaultMessage: 'Waiting for cancellation to finish',
  },
});

export interface ChatInputProps {
  /** Null for a chat that the first message creates. */
  sessionId: string | null;
  /** Must answer whether the message was taken: only then does the composer let go of it. */
  handleSubmit: SubmitMessage;
  chatState?: ChatState;
  /**
   * Any non-empty id makes the chat busy, even while chatState is idle, and with a session it
   * brings up the pause button.
   */
  activeRunId?: string | null | undefined;
  onStop?: () => void;
  onSteerQueuedMessage?: (submission: ComposerSubmission) => Promise<boolean>;
  /** A stopped turn still ends, or the connection is being made again. */
  queueProcessingBlocked?: boolean;
  /** Put into an empty composer, and taken out again when it changes before the user did. */
  initialValue?: string;
  placeholder?: string;
  /** Only the composer on the screen takes the focus. */
  composerActive?: boolean;
  /** The text box. */
  inputRef?: Ref<HTMLTextAreaElement>;
  /** Where the text is kept; without one the session's own draft. */
  draftRef?: Draft | undefined;
  /** Stands in a strip under the card. */
  projectPicker?: ReactNode;
}

/**
 * One constant for all renders: this composer attaches nothing, so only text decides whether there
 * is a message.
 */
const noAttachments: readonly MessageAttachment[] = [];

/** Where people write to the agent. */
export function ChatInput({
  sessionId,
  handleSubmit,
  chatState = 'idle',
  activeRunId,
  onStop = () => undefined,
  onSteerQueuedMessage,
  queueProcessingBlocked: isBlocked = false,
  initialValue = '',
  placeholder = '今天帮你做些什么？ @ 添加上下文，/调用技能与指令',
  composerActive = true,
  inputRef,
  draftRef,
  projectPicker,
}: ChatInputProps) {
  const { formatMessage } = useIntl();
  const input = useRef<HTMLTextAreaElement>(null);
  // The handle is set after the text box is mounted, which is why the non-null assertion holds and
  // the empty dependency list is enough.
  useImperativeHandle(inputRef, () => input.current!, []);
  // All chats without a session share the draft "new" unless the host passes its own.
  const draft = draftRef ?? keptDraft(sessionId ?? 'new');
  const queue = sessionId === null ? undefined : keptQueue(sessionId);
  const browsing = useInputBrowsing(sessionId, draft);
  const attachments = noAttachments;
  const isSwitchingModel = useModelSwitchState(sessionId ?? undefined)?.applying !== undefined;

  const hasMessage = useStore(draft, (text) => hasContent(text, attachments));
  // A model switch that is still being applied counts as busy too, so a message written meanwhile
  // is queued.
  const isBusy = chatState !== 'idle' || Boolean(activeRunId) || isSwitchingModel;

  usePreset(draft, initialValue, browsing.reset);
  useTypeToFocus(input, composerActive);
  useEffect(() => {
    if (composerActive) input.current?.focus();
  }, [composerActive]);

  // Only the message that creates a chat carries an access mode; an existing session is submitted
  // without one.
  const submit = (submission: ComposerSubmission) =>
    sessionId === null ? handleSubmit(submission, REVIEW) : handleSubmit(submission);
  const tellQueue = useEffectEvent(() =>
    queue?.update({ isBusy, isBlocked, submit, steer: onSteerQueuedMessage, stop: onStop }),
  );
  // There is no dependency list on purpose: the queue must hold the flags and callbacks of the
  // latest render, or it would act on outdated ones.
  useEffect(() => tellQueue());

  function clear(): void {
    draft.set('');
    browsing.reset();
  }

  // The text is let go only after submit has accepted it. A refusal returns early, leaving draft,
  // history and queue as they were, so the user can try again.
  function send(): void {
    if (isBlocked || !hasMessage) return;
    const parts = { draft: draft.get(), attachments, selections: [], isCloud: false };
    const message = composeMessage(parts);
    if (!submit(toSubmission(message, ''))) return;
    InputHistory.addMessage(historyEntry(parts));
    queue?.resumeAfter(message.body);
    // Without a session everything stays until there is one.
    if (sessionId !== null) clear();
  }

  // Without a session this does nothing and the text stays. A message counts as a possible
  // interruption only if chatState is not idle: with chatState "idle" and a run id set, it is
  // queued with undefined instead of a match.
  function enqueue(): void {
    if (!queue || !hasMessage) return;
    const text = draft.get();
    const message = composeMessage({ draft: text, attachments, selections: [], isCloud: false });
    queue.add(message, '', chatState === 'idle' ? undefined : matchInterruption(text));
    clear();
  }

  const sendOrEnqueue = () => (isBusy ? enqueue() : send());

  // Composition comes first, since the Enter that confirms an input method's candidate must not
  // send; browsing may then claim the key. Shift+Enter is left to the text box, which breaks the
  // line itself. Alt+Enter appends the break to the draft: "a" becomes "a\n".
  function answerKey(event: KeyboardEvent): void {
    if (isComposing(event) || browsing.answerKey(event)) return;
    if (event.key !== 'Enter' || event.shiftKey) return;
    // Keeps the text box from adding a line break of its own, also when there is nothing to send.
    event.preventDefault();
    if (event.altKey) draft.set(`${draft.get()}\n`);
    else sendOrEnqueue();
  }

  const isRestarting = chatState === 'restartingAgent';
  // The first message is on its way and there is no queue to take a second one, so the button is
  // disabled.
  const isBeingCreated = sessionId === null && isBusy;
  // If both apply, the blocked reason wins; if neither does, this is false and the title depends
  // on whether there is text.
  const reason =
    (isBlocked && messages.waitingForCancellation) || (isRestarting && messages.restartingSession);
  const sendButton = (
    <SendButton
      aria-label={formatMessage(messages.send)}
      title={formatMessage(reason || (hasMessage ? messages.send : messages.typeMessage))}
      disabled={!hasMessage || isBlocked || isRestarting || isBeingCreated}
      onClick={sendOrEnqueue}
    />
  );

  return (
    <div data-drop-zone="true">
      <div className="px-3 pt-3 pb-2">
        {queue && <MessageQueue queue={queue} />}
        <DraftField
          ref={input}
          draft={draft}
          placeholder={placeholder}
          className={projectPicker ? 'min-h-[90px]' : 'min-h-[76px]'}
          noteTyping={browsing.noteTyping}
          onKeyDown={answerKey}
        />
        <div className="-mr-1 -ml-1.5 mt-1 flex items-center gap-0.5">
          <span className="flex-1" />
          <RunControl
            sessionId={sessionId}
            runId={activeRunId}
            chatState={chatState}
            hasMessage={hasMessage}
            stop={onStop}
            sendButton={sendButton}
          />
        </div>
      </div>
      {projectPicker && (
        <div className="flex items-center gap-0.5 border-t bg-background-secondary px-1 py-[5px]">
          {projectPicker}
        </div>
      )}
    </div>
  );
}

/**
 * The value and its change handler are left out because the field ties both to the draft.
 */
type DraftFieldProps = Omit<ComponentProps<typeof ComposerTextarea>, 'value' | 'onChange'> & {
  draft: Draft;
  noteTyping: () => void;
};

/** The only part that is drawn anew with every key. */
function DraftField({ draft, noteTyping, ...rest }: DraftFieldProps) {
  return (
    <ComposerTextarea
      aria-label="消息"
      value={useStore(draft)}
      onChange={({ target }) => {
        noteTyping();
        draft.set(target.value);
      }}
      {...rest}
    />
  );
}

/** Puts a text into an empty draft and takes back the one before, unless the user changed it. */
function usePreset(draft: Draft, preset: string, reset: () => void): void {
  // The last text put in by this hook, which tells an untouched preset from the user's own words.
  const shown = useRef('');
  const show = useEffectEvent((text: string) => {
    const current = draft.get();
    // With "Plan" shown and untouched, a change of the preset to "" empties the draft. If the user
    // made it "Plan B", the draft stays and so does the remembered "Plan". A draft of spaces alone
    // counts as empty and is replaced.
    if (current.trim() && current !== shown.current) return;
    shown.current = text;
    // An unchanged text must not reset the browsing.
    if (current === text) return;
    draft.set(text);
    reset();
  });
  useEffect(() => show(preset), [draft, preset]);
}

interface RunControlProps {
  sessionId: string | null;
  runId: string | null | undefined;
  chatState: ChatState;
  hasMessage: boolean;
  stop: () => void;
  sendButton: ReactNode;
}

/** Pauses or stops what runs; with something to send, sends it. */
function RunControl({
  sessionId,
  runId,
  chatState,
  hasMessage,
  stop,
  sendButton,
}: RunControlProps) {
  if (sessionId !== null && runId) {
    // The key mounts a new button for each run, so no state of one run carries over to the next.
    return (
      <RunPauseButton
        key={`${sessionId} ${runId}`}
        sessionId={sessionId}
        runId={runId}
        stop={stop}
        queuedSend={hasMessage && sendButton}
      />
    );
  }
  // Text takes precedence over stopping: in a busy chat without a run id the send button appears,
  // and pressing it queues the message.
  if (chatState === 'idle' || hasMessage) return sendButton;
  return (
    <button
      type="button"
      aria-label="停止"
      title="停止"
      disabled={chatState === 'thinking' || chatState === 'streaming'}
      onClick={stop}
      className="grid size-7 shrink-0 place-items-center rounded-full bg-background-tertiary text-text-primary not-disabled:hover:bg-border-secondary disabled:opacity-50"
    >
      <Square aria-hidden className="size-3 fill-current" />
    </button>
  );
}
