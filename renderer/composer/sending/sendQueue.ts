import { appEvents, type InitialMessage, listenAppEvent } from '../../agent/appEvents.ts';
import { acpChatSessionActions } from '../../agent/conversation/chatSessionStore.ts';
import {
  createLocalId,
  createUserMessage,
  getMessageImages,
  getTextAndImages,
  type Message,
  type MessageImage,
} from '../../agent/message.ts';
import { createStore, type Store } from '../../lib/store.ts';
import { noteQueue } from '../../shell/navigation/activeSessions.ts';
import { splitContextSection, visibleMessageText } from '../../team/messageSections.ts';
import { changeTogether, untilListsAreKept } from '../lastingLists.ts';
import { followArrivals } from './arrivals.ts';
import { InputHistory } from '../input/inputHistory.ts';
import { matchInterruption } from './interruptions.ts';
import { type ComposedMessage, type ComposerSubmission, toSubmission } from './messageAssembly.ts';
import { keepForScope } from './scopedMemory.ts';

/** A message written while the agent worked. */
export interface QueuedMessage {
  readonly id: string;
  /** The text without its context. */
  readonly content: string;
  /** The context as it was when the message was written. */
  readonly context: string;
  readonly timestamp: number;
  readonly images: readonly MessageImage[];
  /** Somebody else may have written it, or a part of it. */
  readonly foreign?: true | undefined;
}

export interface QueueState {
  /** The first one goes next. */
  readonly messages: readonly QueuedMessage[];
  /** Nothing leaves by itself. */
  readonly isPaused: boolean;
  /** The message that goes as soon as the turn has been stopped for it. */
  readonly designatedId: string | null;
  /** The phrase by which the user halted the turn; the message with it goes first. */
  readonly interruption: string | null;
  /** Messages on their way into the running turn: nobody may touch them. */
  readonly sendingIds: ReadonlySet<string>;
  /** The message that the user is changing: until that ends nothing leaves by itself. */
  readonly editingId: string | null;
}

/** What the user has made of a waiting message and not saved yet. */
interface MessageEdit {
  readonly id: string;
  readonly text: string;
}

/** The chat that the messages go to, as it is now. */
export interface QueueHost {
  readonly isBusy: boolean;
  /** For the moment nothing may be sent, whether the agent works or not. */
  readonly isBlocked: boolean;
  /** Answers false for a message that was not taken. */
  readonly submit: (submission: ComposerSubmission) => boolean;
  /** Adds a message to the running turn; false when that was not possible. */
  readonly steer?: ((submission: ComposerSubmission) => Promise<boolean>) | undefined;
  readonly stop: () => void;
}

const emptyQueue: QueueState = {
  messages: [],
  isPaused: false,
  designatedId: null,
  interruption: null,
  sendingIds: new Set(),
  editingId: null,
};

/** A change in the making is saved this far apart, not with every key. */
const EDIT_PAUSE_MS = 500;

/** A context ends with this line when it asks for a look into the knowledge bases. */
const KNOWLEDGE_REQUEST = /检索请求 [\da-f-]{36}$/;
const STEERED_KNOWLEDGE_REQUEST =
  '这是追加要求，尚未重新检索。先按本次任务需要和授权检索知识库，再引用实际查到的资料。';

const without = (messages: readonly QueuedMessage[], id: string) =>
  messages.filter((message) => message.id !== id);

function forget(list: Store<readonly QueuedMessage[]>, id: string): void {
  const others = without(list.get(), id);
  if (others.length < list.get().length) list.set(others);
}

function withFirst(messages: readonly QueuedMessage[], id: string): readonly QueuedMessage[] {
  const first = messages.find((message) => message.id === id);
  return first ? [first, ...without(messages, id)] : messages;
}

/** The messages that wait for the agent. The queue sends each one once, when its time comes. */
export class SendQueue {
  readonly state = createStore<QueueState>(emptyQueue);
  /** Messages that have been sent, but have not reached the agent yet. */
  readonly leaving = createStore<readonly QueuedMessage[]>([]);
  /** Messages in the running turn, which has them in its memory alone until its next step. */
  readonly steered = createStore<readonly QueuedMessage[]>([]);
  /** Stands apart from `state`, so that nothing else is drawn again with each key. */
  readonly edits = createStore<readonly MessageEdit[]>([]);
  /** The change goes on from before a reload or a restart. */
  #isEditRestored = false;
  #host: QueueHost | undefined;
  /** The chat was held since the last message went; a queue that comes back goes on, too. */
  #isNextDue = true;

  #change(change: Partial<QueueState>): void {
    this.state.set({ ...this.state.get(), ...change });
  }

  get #isHeld(): boolean {
    return !this.#host || this.#host.isBusy || this.#host.isBlocked;
  }

  /** Tells how the chat is now. When it has become free, the next message goes. */
  update(host: QueueHost): void {
    this.#host = host;
    this.#sendIfDue();
  }

  /** The chat is no longer open: its messages wait until it is. */
  leave(): void {
    this.#host = undefined;
  }

  #sendIfDue(): void {
    const { sendingIds, editingId } = this.state.get();
    if (this.#isHeld) this.#isNextDue = true;
    else if (this.#isNextDue && sendingIds.size === 0 && editingId === null) {
      this.#isNextDue = false;
      this.#sendNext();
    }
  }

  #sendNext(): void {
    const { messages, isPaused, designatedId, interruption } = this.state.get();
    const candidate = designatedId ? messages.find(({ id }) => id === designatedId) : messages[0];
    if (!candidate) return this.#change({ designatedId: null });
    if (isPaused && !interruption && !designatedId) return;
    if (this.#send(candidate) && (designatedId || interruption)) this.#pauseRest();
  }

  /** A message that was not taken stays; the next change of the chat tries again. */
  #send(message: QueuedMessage): boolean {
    const isTaken = this.#host?.submit(toSubmission(message, message.context)) ?? false;
    this.#isNextDue = !isTaken;
    if (isTaken) this.#remember(message);
    return isTaken;
  }

  #remember({ id, content, foreign }: QueuedMessage): void {
    InputHistory.addMessage(visibleMessageText(content), foreign);
    this.#drop(id);
  }

  #drop(id: string): void {
    this.#dropEdit(id);
    const { messages, designatedId, editingId } = this.state.get();
    const rest = without(messages, id);
    if (rest.length === 0) return this.state.set(emptyQueue);
    this.#change({
      messages: rest,
      designatedId: designatedId === id ? null : designatedId,
      editingId: editingId === id ? this.#findBegunEdit(rest) : editingId,
    });
  }

  edit(id: string, text: string): void {
    this.edits.set([...this.edits.get().filter((edit) => edit.id !== id), { id, text }]);
  }

  #dropEdit(id: string | null): void {
    const others = this.edits.get().filter((edit) => edit.id !== id);
    if (others.length < this.edits.get().length) this.edits.set(others);
  }

  /** The message whose change was begun, and left for that of another one or for a reload. */
  #findBegunEdit(messages: readonly QueuedMessage[]): string | null {
    const begun = messages.find(({ id }) => this.edits.get().some((edit) => edit.id === id));
    return begun?.id ?? null;
  }

  #pauseRest(): void {
    const { messages } = this.state.get();
    this.#change({ interruption: null, isPaused: messages.length > 0 });
  }

  /** With an interruption the message halts the running turn and goes first. */
  add({ content, images, foreign }: ComposedMessage, context: string, interruption?: string): void {
    const message: QueuedMessage = {
      id: `${Date.now()}${createLocalId()}`,
      content,
      context,
      timestamp: Date.now(),
      images,
      ...(foreign && { foreign }),
    };
    const { messages } = this.state.get();
    if (interruption) {
      this.#change({ messages: [message, ...messages], isPaused: true, interruption });
      this.#host?.stop();
      return;
    }
    const isFirst = messages.length === 0;
    this.#change({
      messages: [...messages, message],
      ...(isFirst && { isPaused: false, interruption: null }),
    });
  }

  /** Sends one message ahead of all others: into the running turn, else in place of it. */
  async sendNow(id: string): Promise<void> {
    const message = this.state.get().messages.find((queued) => queued.id === id);
    const host = this.#host;
    if (!message || !host || this.state.get().sendingIds.has(id)) return;
    if (!this.#isHeld) {
      this.#send(message);
      return;
    }
    if (host.isBusy && !host.isBlocked && host.steer) {
      const { isPaused } = this.state.get();
      if (await this.#steer(message, host.steer)) return;
      if (!this.state.get().messages.some((queued) => queued.id === id)) return;
      if (!this.#isHeld) {
        this.#change({ isPaused });
        this.#send(message);
        return;
      }
    }
    const { messages } = this.state.get();
    this.#change({ messages: withFirst(messages, id), designatedId: id, isPaused: true });
    if (this.#host?.isBusy && !this.#host.isBlocked) this.#host.stop();
  }

  async #steer(message: QueuedMessage, steer: NonNullable<QueueHost['steer']>): Promise<boolean> {
    const { id } = message;
    this.#change({ isPaused: true, sendingIds: new Set([...this.state.get().sendingIds, id]) });
    // A message inside a turn starts no search of its own.
    const context = message.context.replace(KNOWLEDGE_REQUEST, STEERED_KNOWLEDGE_REQUEST);
    let isTaken = false;
    try {
      isTaken = await steer(toSubmission(message, context));
    } finally {
      const { sendingIds } = this.state.get();
      this.#change({ sendingIds: new Set([...sendingIds].filter((other) => other !== id)) });
    }
    if (isTaken) this.#remember(message);
    return isTaken;
  }

  startEditing(id: string): void {
    if (this.state.get().sendingIds.has(id)) return;
    this.#isEditRestored = false;
    this.#change({ editingId: id });
  }

  /**
   * With a text the message changes to it. Then the queue goes on, paused or not; only to drop a
   * change that has come back by itself is no word to send anything.
   */
  finishEditing(content?: string): void {
    const { messages, editingId, sendingIds, isPaused } = this.state.get();
    const isChanged = content !== undefined && editingId && !sendingIds.has(editingId);
    this.#dropEdit(editingId);
    this.#change({
      editingId: this.#findBegunEdit(messages),
      isPaused: isPaused && content === undefined && this.#isEditRestored,
      interruption: null,
      ...(isChanged && {
        messages: messages.map((message) =>
          message.id === editingId ? { ...message, content } : message,
        ),
      }),
    });
    this.#isNextDue = true;
    this.#sendIfDue();
  }

  remove(id: string): void {
    if (this.state.get().sendingIds.has(id)) return;
    this.#drop(id);
    this.#sendIfDue();
  }

  clear(): void {
    if (this.state.get().sendingIds.size > 0) return;
    this.edits.set([]);
    this.state.set(emptyQueue);
  }

  /** Lets everything go, also what is on its way: it was written for another account or space. */
  abandon(): void {
    this.state.set(emptyQueue);
  }

  reorder(messages: readonly QueuedMessage[]): void {
    if (this.state.get().sendingIds.size === 0) this.#change({ messages });
  }

  /** Takes back what waited before a reload or a restart, or was stopped on its way. It goes when the user says so. */
  restore(messages: readonly QueuedMessage[]): void {
    const { messages: waiting, interruption } = this.state.get();
    // The message that halted the turn goes in spite of the pause, so it must stay the first.
    this.#change({
      messages: waiting.toSpliced(interruption ? 1 : 0, 0, ...messages),
      isPaused: true,
    });
    this.#resumeEditing();
  }

  /** Takes back what was being made of a message before a reload or a restart. */
  restoreEdits(edits: readonly MessageEdit[]): void {
    this.edits.set(edits);
    this.#resumeEditing();
  }

  /** The message and its change come back one after the other, in either order. */
  #resumeEditing(): void {
    const { messages, editingId } = this.state.get();
    const begun = this.#findBegunEdit(messages);
    if (!begun || editingId !== null) return;
    this.startEditing(begun);
    this.#isEditRestored = true;
  }

  /** A message that went past the queue lets the waiting ones follow it. */
  resumeAfter(body: string): void {
    if (!this.state.get().isPaused || !body || matchInterruption(body)) return;
    this.#change({ isPaused: false, interruption: null });
  }
}

const queues = new Map<string, SendQueue>();

/** The queue of a session; it outlives the composer, the page and the window. */
export function keptQueue(sessionId: string): SendQueue {
  const known = queues.get(sessionId);
  if (known) return known;
  const queue = new SendQueue();
  queues.set(sessionId, queue);
  queue.state.subscribe(() => noteQueue(sessionId, queue.state.get().messages.length > 0));
  keepForScope(sessionId, 'queue', {
    get: () => queue.state.get().messages,
    subscribe: queue.state.subscribe,
    clear: () => queue.abandon(),
    restore: (messages: readonly QueuedMessage[]) => queue.restore(messages),
  });
  const { leaving, steered, edits } = queue;
  const listOfEdits = {
    get: edits.get,
    subscribe: edits.subscribe,
    clear: () => edits.set([]),
    restore: (kept: readonly MessageEdit[]) => queue.restoreEdits(kept),
  };
  keepForScope(sessionId, 'edits', listOfEdits, EDIT_PAUSE_MS);
  keepForScope(sessionId, 'sent', {
    get: leaving.get,
    subscribe: leaving.subscribe,
    clear: () => leaving.set([]),
    restore: (messages: readonly QueuedMessage[]) => takeBack(sessionId, messages),
  });
  keepForScope(sessionId, 'steered', {
    get: steered.get,
    subscribe: steered.subscribe,
    clear: () => steered.set([]),
    restore: (messages: readonly QueuedMessage[]) => {
      for (const message of messages) keepUntilTaken(sessionId, message, true);
    },
  });
  return queue;
}

/** Makes a sent message one that can wait above the text box again. */
export function toQueued(message: Message): QueuedMessage {
  return {
    ...splitContextSection(getTextAndImages(message).textContent),
    foreign: message.metadata.foreign,
    id: message.id ?? crypto.randomUUID(),
    timestamp: message.created * 1_000,
    images: getMessageImages(message),
  };
}

/** Lets a message wait again if its turn ends without it. `isLeft`: the page before sent it. */
export function keepUntilTaken(sessionId: string, message: QueuedMessage, isLeft = false): void {
  const queue = keptQueue(sessionId);
  const { steered } = queue;
  steered.set([...steered.get(), message]);
  const fates = {
    arrive: (id: string) => forget(steered, id),
    // The conversation shows it, so that nobody writes it again.
    wait: () => showSteered(sessionId, message),
    miss: (id: string) => {
      // The message may wait already, or have been given up since.
      if (steered.get().includes(message)) queue.restore([message]);
      forget(steered, id);
    },
  };
  followArrivals(sessionId, [message.id], fates, isLeft);
}

/** Shows a message in the conversation, where the turn will take it. */
export function showSteered(sessionId: string, message: QueuedMessage): void {
  const { msg, images, foreign } = toSubmission(message, message.context);
  const shown = createUserMessage(msg, images, foreign);
  acpChatSessionActions.addPendingLocalSteerMessage(sessionId, {
    ...shown,
    id: message.id,
    metadata: { ...shown.metadata, steer: true },
  });
}

/** Lets messages wait again that may not have reached the agent; those that have go by themselves. */
export function takeBack(sessionId: string, messages: readonly QueuedMessage[]): void {
  const queue = keptQueue(sessionId);
  queue.restore(messages);
  const ids = messages.map(({ id }) => id);
  for (const id of ids) forget(queue.steered, id);
  followArrivals(sessionId, ids, { arrive: (id) => queue.remove(id) });
}

/** Were the page to go now, the message would be lost. The returned function tells that it has arrived. */
export function keepUntilArrived(sessionId: string, message: QueuedMessage): () => void {
  const { leaving } = keptQueue(sessionId);
  leaving.set([...without(leaving.get(), message.id), message]);
  return () => forget(leaving, message.id);
}

/**
 * Keeps the message that a new session begins with: its view sends it later. `leave` takes it from
 * where it was kept before. Resolves when it would outlive the page.
 */
export async function keepFirstMessage(
  sessionId: string,
  first: InitialMessage,
  leave = () => {},
): Promise<InitialMessage> {
  const message = toQueued(createUserMessage(first.msg, first.images, first.foreign));
  changeTogether(() => {
    keepUntilArrived(sessionId, message);
    leave();
  });
  await untilListsAreKept();
  return { ...first, id: message.id };
}

if (typeof window !== 'undefined') {
  listenAppEvent(appEvents.SESSION_DELETED, ({ sessionId }) => queues.get(sessionId)?.clear());
}
