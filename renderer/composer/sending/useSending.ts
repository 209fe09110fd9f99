import { useEffect, useEffectEvent, useState } from 'react';
import type { ComposerAccessPolicy } from '../../agent/decisions/accessMode.ts';
import { serveCloudReferences } from '../../agent/conversation/chatController.ts';
import type { ChatState } from '../../agent/conversation/snapshot.ts';
import { useStore } from '../../lib/store.ts';
import type { KnowledgeBindingTarget } from '../../team/knowledge/knowledgeBindings.ts';
import type { Draft } from '../input/drafts.ts';
import { keptFiles } from '../attachments/droppedFiles.ts';
import { InputHistory } from '../input/inputHistory.ts';
import { spellOutCloudTexts } from '../skills/catalogInstructions.ts';
import { matchInterruption } from './interruptions.ts';
import {
  areAttachmentsReady,
  composeMessage,
  type ComposerSubmission,
  hasContent,
  historyEntry,
  type SubmitMessage,
  toSubmission,
} from './messageAssembly.ts';
import { buildMessageContext } from './messageContext.ts';
import { type ComposerSelection, withoutTools } from './selections.ts';
import { keptQueue } from './sendQueue.ts';

// Until a message leaves, another model may have taken the place of the cloud's.
serveCloudReferences(spellOutCloudTexts);

export interface SendingHost {
  /** Null for a chat that the first message creates. */
  readonly sessionId: string | null;
  readonly handleSubmit: SubmitMessage;
  /** The user sent a message by hand; the queue does not tell. */
  readonly onSentNow?: (() => void) | undefined;
  readonly chatState: ChatState;
  readonly onStop: () => void;
  readonly onSteerQueuedMessage?:
    | ((submission: ComposerSubmission) => Promise<boolean>)
    | undefined;
  /** The agent works, or something else that ends by itself comes first. */
  readonly isBusy: boolean;
  /** For the moment nothing may be sent, whether the agent works or not. */
  readonly isBlocked: boolean;
  readonly access: { readonly policy: ComposerAccessPolicy; readonly busy: boolean };
  /** The maker's cloud answers. */
  readonly isCloud: boolean;
  readonly videoModel: string | undefined;
  /** What goes along with the next message. */
  readonly selections: readonly ComposerSelection[];
  readonly clearSelections: () => void;
  /** Where it is kept which knowledge bases the chat is connected to; nothing without an account. */
  readonly knowledge: KnowledgeBindingTarget | undefined;
}

/** Takes what is written in a composer to the agent, at once or by way of the queue. */
export function useSending(place: string, draft: Draft, host: SendingHost, onSent: () => void) {
  const { sessionId, chatState, isBusy, access } = host;
  const isBlocked = host.isBlocked || access.busy;
  const intake = keptFiles(place);
  const queue = sessionId === null ? undefined : keptQueue(sessionId);
  const files = useStore(intake.files);
  const hasMessage = useStore(draft, (text) => hasContent(text, files));
  const areFilesReady = areAttachmentsReady(files);
  /** The user wants to send while the access is being settled. */
  const [isDue, setDue] = useState(false);

  /** The one way out of a composer. */
  function submit(submission: ComposerSubmission): boolean {
    if (access.busy) return false;
    return sessionId === null
      ? host.handleSubmit(submission, access.policy)
      : host.handleSubmit(submission);
  }

  const tellQueue = useEffectEvent(() =>
    queue?.update({
      isBusy,
      isBlocked,
      submit,
      steer: host.onSteerQueuedMessage,
      stop: host.onStop,
    }),
  );
  useEffect(() => () => queue?.leave(), [queue]);
  useEffect(() => tellQueue());

  function compose() {
    const { isCloud, videoModel, knowledge } = host;
    const { ask } = access.policy;
    const selections = ask ? withoutTools(host.selections) : host.selections;
    const parts = { draft: draft.get(), attachments: files, selections, isCloud, videoModel };
    const context = buildMessageContext({ sessionId, ask, knowledge, selections });
    return { parts, message: composeMessage(parts), context };
  }

  function clear(): void {
    draft.set('');
    intake.clear();
    host.clearSelections();
  }

  /** What was not taken stays in the composer. */
  function sendNow(): void {
    const { parts, message, context } = compose();
    if (!submit(toSubmission(message, context))) return;
    InputHistory.addMessage(historyEntry(parts));
    queue?.resumeAfter(message.body);
    // Without a session everything stays until there is one.
    if (sessionId !== null) clear();
    onSent();
    host.onSentNow?.();
  }

  function enqueue(): void {
    const { parts, message, context } = compose();
    const interruption = chatState === 'idle' ? undefined : matchInterruption(parts.draft);
    queue?.add(message, context, interruption);
    clear();
    onSent();
  }

  function send(): void {
    // The text may have come a moment ago, before anything was drawn with it.
    if (!hasContent(draft.get(), files) || !areFilesReady) return;
    if (isBusy) {
      if (queue) enqueue();
    } else if (access.busy) setDue(true);
    else if (!host.isBlocked) sendNow();
  }

  const sendDue = useEffectEvent(() => {
    setDue(false);
    send();
  });
  useEffect(() => {
    // oxlint-disable-next-line react/set-state-in-effect -- the access was settled outside React
    if (isDue && !access.busy) sendDue();
  }, [isDue, access.busy]);

  return {
    queue,
    files,
    hasMessage,
    areFilesReady,
    submit,
    send,
    /** What the user goes on writing is not what they wanted to send. */
    noteTyping: () => setDue(false),
  };
}
