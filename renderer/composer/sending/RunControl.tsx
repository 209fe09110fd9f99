/*
 * Chooses the button at the end of the composer from the state of the run and of the draft. A run
 * with a known id gets the pause button, which may give way to sending; otherwise a chat at rest
 * or a draft with content gets the send button, and what is left gets a stop button. Text and
 * files are read by `place`, the run by `sessionId`.
 */
import { Square } from 'lucide-react';
import { acpChatController } from '../../agent/conversation/chatController.ts';
import { longPageCalls } from '../../agent/extensions/tools.ts';
import { useStore } from '../../lib/store.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { useFileDrop } from '../attachments/useFileDrop.ts';
import { keptDraft } from '../input/drafts.ts';
import { areAttachmentsReady, attachmentProblem, hasContent } from './messageAssembly.ts';
import { RunPauseButton } from './RunPauseButton.tsx';
import { SendButton } from './SendButton.tsx';
import { useChatRun } from './useChatRun.ts';

const messages = defineMessages({
  processingDroppedFiles: {
    id: 'chatInput.processingDroppedFiles',
    defaultMessage: 'Processing dropped files...',
  },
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

interface RunControlProps {
  /** Null for a chat that the first message creates. */
  sessionId: string | null;
  /** Where the text and the files are kept. */
  place: string;
  send: () => void;
  /** Why nothing can be sent by hand; empty when it can. */
  obstacle: string;
  /** The pressed button may have given way to another one. */
  onPressed: () => void;
}

/** Pauses or stops what runs; with something to send, sends it. */
export function RunControl({ sessionId, place, send, obstacle, onPressed }: RunControlProps) {
  const { formatMessage } = useIntl();
  const { chatState, runId, isBusy, isBlocked } = useChatRun(sessionId);
  // A long page call of this chat can go on while the chat itself is idle; the stop button is then
  // offered as long as there is nothing to send.
  const hasPageCall = useStore(longPageCalls, (calls) => calls.some((id) => id === sessionId));
  const { droppedFiles: files } = useFileDrop(place);
  const hasMessage = useStore(keptDraft(place), (text) => hasContent(text, files));
  const areFilesReady = areAttachmentsReady(files);

  const isRestarting = chatState === 'restartingAgent';
  // A new chat has no id until its first message has created it. Being busy without one means that
  // this is under way, and a second send has to wait.
  const isBeingCreated = sessionId === null && isBusy;
  // The first reason that applies is shown. With a cancellation pending and files still being
  // processed, the hint speaks of the cancellation; with no reason left, it names the action or
  // asks for a message.
  const hint =
    (isBlocked && formatMessage(messages.waitingForCancellation)) ||
    attachmentProblem(files) ||
    (!areFilesReady && formatMessage(messages.processingDroppedFiles)) ||
    obstacle ||
    (isRestarting && formatMessage(messages.restartingSession)) ||
    formatMessage(hasMessage ? messages.send : messages.typeMessage);
  // Made ahead of the choice below, since it is either returned alone or passed to the pause
  // button.
  const sendButton = (
    <SendButton
      aria-label={formatMessage(messages.send)}
      title={hint}
      disabled={
        !hasMessage ||
        !areFilesReady ||
        isBlocked ||
        isRestarting ||
        isBeingCreated ||
        obstacle !== ''
      }
      onClick={() => {
        send();
        // Comes after sending, when the button may already be on its way out.
        onPressed();
      }}
    />
  );

  // Without an id there is nothing to stop, but the press is reported all the same.
  function stop(): void {
    if (sessionId !== null) acpChatController.stop(sessionId);
    onPressed();
  }

  // The key holds the session and the run, so a new run starts with a fresh button and not with
  // the paused state of the one before.
  if (sessionId !== null && runId) {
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
  // An idle chat with an empty draft gets the send button too, disabled. While an answer is being
  // loaded without a run id, a draft with content brings the send button and an empty one the stop
  // button.
  if ((chatState === 'idle' && !hasPageCall) || hasMessage) return sendButton;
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
