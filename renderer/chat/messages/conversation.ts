import type { ModelChange } from '../../agent/conversation/modelSwitches.ts';
import { isFailure, type Message, messageKey } from '../../agent/message.ts';
import type { TeamMember } from '../../team/expertTeams.ts';
import { detectLeadExpert } from '../../team/messageSections.ts';
import {
  isSameModel,
  type MessageRowContext,
  messageModelInfo,
  type RowModelInfo,
} from './messageRows.ts';

/** What is drawn of one message. */
export interface ConversationRow {
  readonly message: Message;
  /** Its position in the session. */
  readonly index: number;
  readonly context: MessageRowContext;
  /** The model that answered before, when this message comes from another one. */
  readonly changedModels?: { readonly from: RowModelInfo; readonly to: RowModelInfo } | undefined;
  readonly isStreaming: boolean;
  readonly toolsRunning: boolean;
}

/** Everything the agent did in answer to one message of the user. */
export interface Turn {
  readonly rows: readonly ConversationRow[];
  /** The messages behind the user's one, hidden ones and tool results included. */
  readonly messages: readonly Message[];
  /** The expert or the lead of the team who answers. */
  readonly expert: TeamMember | undefined;
  /** The last turn of the session; of one that a notice or the fold cuts, its last piece. */
  readonly isLatest: boolean;
  readonly isRunning: boolean;
  /** Holds the last message of its turn, so it also sums up what changed. */
  readonly isComplete: boolean;
}

/** What is drawn of a conversation, from top to bottom. */
export type ConversationPiece =
  | { readonly kind: 'row'; readonly key: string; readonly row: ConversationRow }
  | { readonly kind: 'turn'; readonly key: string; readonly turn: Turn }
  | { readonly kind: 'modelChange'; readonly key: string; readonly change: ModelChange }
  | { readonly kind: 'fold'; readonly key: string; readonly hiddenCount: number };

const SHOWN_AT_START = 20;
const SHOWN_AT_END = 200;

/** A message that the user wrote; tool results travel as the user's messages, too. */
const isPrompt = ({ role, content }: Message): boolean =>
  role === 'user' && content.some(({ type }) => type !== 'toolResponse');

/** The latest turn has failed, and this message was its question. */
export function isUnanswered(messages: readonly Message[], messageId: string): boolean {
  const last = messages.at(-1);
  return last !== undefined && isFailure(last) && messages.findLast(isPrompt)?.id === messageId;
}

export const isNotice = ({ content }: Message): boolean =>
  content.some(({ type }) => type === 'systemNotification');

interface ConversationOptions {
  readonly messages: readonly Message[];
  /** One for each message. */
  readonly contexts: readonly MessageRowContext[];
  readonly modelChanges: readonly ModelChange[];
  readonly isBusy: boolean;
  /** The agent worked for another window when the session was loaded. */
  readonly runsElsewhere?: boolean | undefined;
  /** The middle of a long conversation is shown, too. */
  readonly isRevealed: boolean;
  /** Messages that the chips of sub-agents stand for. */
  readonly notices?: ReadonlySet<Message>;
}

const isVisible = (message: Message, notices: ReadonlySet<Message> | undefined): boolean =>
  message.metadata.userVisible && !notices?.has(message);

/** How many messages of a long conversation are folded away. */
export function countHidden(messages: readonly Message[], notices?: ReadonlySet<Message>): number {
  const visible = messages.filter((message) => isVisible(message, notices)).length;
  return Math.max(0, visible - SHOWN_AT_START - SHOWN_AT_END);
}

export function buildConversation({
  messages,
  contexts,
  modelChanges,
  isBusy,
  runsElsewhere,
  isRevealed,
  notices,
}: ConversationOptions): ConversationPiece[] {
  const pieces: ConversationPiece[] = [];
  const visible = [...messages.entries()].filter(([, message]) => isVisible(message, notices));
  const hiddenCount = isRevealed ? 0 : countHidden(messages, notices);
  // The turn into which a message was sent works on above it, until something follows below.
  const lastPrompt = messages.findLastIndex(
    (message) => isPrompt(message) && !message.metadata.steer,
  );
  const starts = turnStarts(messages);
  const changesAfter = Map.groupBy(modelChanges, (change) => change.after);
  const answers = visible.filter(([, message]) => message.role !== 'user' && !isNotice(message));
  const lastAnswers = new Map(answers.map(([index]) => [starts[index], index]));
  const lastAnswer = answers.at(-1)?.[0];

  let open: ConversationRow[] = [];
  let switchedTo: string | undefined;

  function closeTurn(): void {
    const first = open[0];
    const last = open.at(-1);
    if (!first || !last) return;
    const start = starts[first.index] ?? 0;
    const isComplete = lastAnswers.get(start) === last.index;
    const isLatest = last.index === lastAnswer && first.index > lastPrompt;
    const isRunning = isBusy && isLatest;
    let end = last.index + 1;
    while (end < messages.length && (isRunning || !isPrompt(messages[end]!))) end += 1;
    // The fold moves on with each message; a turn that it cuts stays the same, open or closed.
    const isCut = pieces.at(-1)?.kind === 'fold' && first.index > start;
    pieces.push({
      kind: 'turn',
      key: `task-${start}-${isCut ? 'rest' : first.index}`,
      turn: {
        rows: open,
        messages: messages.slice(start, end),
        expert: expertOf(messages[start - 1]),
        isLatest,
        isRunning,
        isComplete,
      },
    });
    open = [];
  }

  for (const [position, [index, message]] of visible.entries()) {
    if (hiddenCount > 0) {
      if (position === SHOWN_AT_START) {
        closeTurn();
        pieces.push({ kind: 'fold', key: 'fold', hiddenCount });
      }
      if (position >= SHOWN_AT_START && position < SHOWN_AT_START + hiddenCount) continue;
    }

    const context = contexts[index]!;
    const model = messageModelInfo(message);
    const from = context.previousModel;
    const isAnnounced = model?.requestedModel === switchedTo;
    const row: ConversationRow = {
      message,
      index,
      context,
      changedModels:
        model && from && !isAnnounced && !isSameModel(model, from)
          ? { from, to: model }
          : undefined,
      isStreaming: isBusy && message.role === 'assistant' && index === messages.length - 1,
      toolsRunning:
        isBusy && index > lastPrompt && context.toolStates.some(({ response }) => !response),
    };
    if (model) switchedTo = undefined;

    const key = message.id || `msg-${index}-${message.created}`;
    if (isNotice(message)) {
      closeTurn();
      pieces.push({ kind: 'row', key: `notification-${key}`, row });
    } else if (isPrompt(message)) {
      closeTurn();
      pieces.push({ kind: 'row', key, row });
    } else if (message.role !== 'user') {
      if (open[0] && starts[open[0].index] !== starts[index]) closeTurn();
      open.push(row);
    }

    const anchor = messageKey(message, index);
    for (const change of changesAfter.get(anchor) ?? []) {
      switchedTo = change.to;
      if (!change.show) continue;
      closeTurn();
      pieces.push({ kind: 'modelChange', key: `model-${anchor}-${change.to}`, change });
    }
  }
  closeTurn();
  // Nothing of the answer is stored yet, but it is being written.
  if (runsElsewhere && !isBusy && (lastAnswer ?? -1) < lastPrompt) {
    const start = lastPrompt + 1;
    pieces.push({
      kind: 'turn',
      key: `task-${start}-${start}`,
      turn: {
        rows: [],
        messages: messages.slice(start),
        expert: expertOf(messages[lastPrompt]),
        isLatest: true,
        isRunning: false,
        isComplete: false,
      },
    });
  }
  return pieces;
}

/** Where the turn of each message begins: right behind the message of the user. */
function turnStarts(messages: readonly Message[]): number[] {
  let start = 0;
  return messages.map((message, index) => {
    if (isPrompt(message)) start = index + 1;
    return start;
  });
}

function expertOf(prompt: Message | undefined): TeamMember | undefined {
  if (!prompt?.metadata.userVisible) return undefined;
  const texts = prompt.content.flatMap((part) => (part.type === 'text' ? [part.text] : []));
  return detectLeadExpert(texts.join(''));
}
