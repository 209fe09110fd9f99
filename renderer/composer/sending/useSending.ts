import { useEffect, useEffectEvent, useState } from 'react';
import type { ComposerAccessPolicy } from '../../agent/decisions/accessMode.ts';
import { isCloudProvider } from '../../../shared/cloudModels.ts';
import {
  acpChatController,
  serveCloudReferences,
} from '../../agent/conversation/chatController.ts';
import { useStore } from '../../lib/store.ts';
import type { KnowledgeBindingTarget } from '../../team/knowledge/knowledgeBindings.ts';
import { keptDraft } from '../input/drafts.ts';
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
import { nativeVideoModelOf } from '../video/videoFiles.ts';
import { keptSelections } from './keptSelections.ts';
import { withoutTools } from './selections.ts';
import { keptQueue } from './sendQueue.ts';
import { useChatRun } from './useChatRun.ts';
import { useSessionModel } from './useSessionModel.ts';

// Until a message leaves, another model may have taken the place of the cloud's.
serveCloudReferences(spellOutCloudTexts);

export interface SendingHost {
  /** Null for a chat that the first message creates. */
  readonly sessionId: string | null;
  readonly handleSubmit: SubmitMessage;
  /** The user sent a message by hand; the queue does not tell. */
  readonly onSentNow?: (() => void) | undefined;
  readonly onSteerQueuedMessage?:
    | ((submission: ComposerSubmission) => Promise<boolean>)
    | undefined;
  readonly access: { readonly policy: ComposerAccessPolicy; readonly busy: boolean };
  /** The skill that the home screen shows as its app. The new chat has it without its being sent. */
  readonly appSkillId: string | undefined;
  /** Where it is kept which knowledge bases the chat is connected to; nothing without an account. */
  readonly knowledge: KnowledgeBindingTarget | undefined;
}

/** Takes what is written in a composer to the agent, at once or by way of the queue. */
export function useSending(place: string, host: SendingHost, onSent: () => void) {
  const { sessionId, access } = host;
  const { chatState, isBusy, ...run } = useChatRun(sessionId);
  const { model, provider } = useSessionModel(sessionId);
  const isBlocked = run.isBlocked || access.busy;
  const draft = keptDraft(place);
  const chosen = keptSelections(place);
  const intake = keptFiles(place);
  const queue = sessionId === null ? undefined : keptQueue(sessionId);
  const isReading = useStore(intake.files, (files) => files.some(({ isLoading }) => isLoading));
  const written = () => JSON.stringify([draft.get(), intake.files.get().map(({ id }) => id)]);
  /** What the user wants to send as soon as the files are read and the access is settled. */
  const [due, setDue] = useState<string>();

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
      stop: () => sessionId !== null && acpChatController.stop(sessionId),
    }),
  );
  useEffect(() => () => queue?.leave(), [queue]);
  useEffect(() => tellQueue());

  function compose() {
    const files = intake.files.get();
    const { ask } = access.policy;
    const own = chosen.get().filter(({ id }) => id !== host.appSkillId);
    const selections = ask ? withoutTools(own) : own;
    const parts = {
      draft: draft.get(),
      foreign: draft.isForeign.get() || undefined,
      attachments: files,
      selections,
      isCloud: isCloudProvider(provider ?? ''),
      videoModel: nativeVideoModelOf(provider, model, files),
    };
    const context = buildMessageContext({
      sessionId,
      ask,
      knowledge: host.knowledge,
      selections,
    });
    return { parts, message: composeMessage(parts), context };
  }

  function clear(): void {
    draft.set('');
    intake.clear();
    chosen.set([]);
  }

  /** What was not taken stays in the composer. */
  function sendNow(): void {
    const { parts, message, context } = compose();
    if (!submit(toSubmission(message, context))) return;
    InputHistory.addMessage(historyEntry(parts), parts.foreign);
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
    const files = intake.files.get();
    if (files.some(({ isLoading }) => isLoading)) return setDue(written());
    if (!hasContent(draft.get(), files) || !areAttachmentsReady(files)) return;
    if (isBusy) {
      if (queue) enqueue();
    } else if (access.busy) setDue(written());
    else if (!run.isBlocked) sendNow();
  }

  const sendDue = useEffectEvent(() => {
    setDue(undefined);
    // Whoever has added something since, or taken a file away, is not done yet.
    if (written() === due) send();
  });
  const isWaiting = isReading || access.busy;
  useEffect(() => {
    // oxlint-disable-next-line react/set-state-in-effect -- all was settled outside React
    if (due !== undefined && !isWaiting) sendDue();
  }, [due, isWaiting]);

  return {
    submit,
    send,
    /** What the user goes on writing is not what they wanted to send. */
    noteTyping: () => setDue(undefined),
  };
}
