/*
 * Shows the messages waiting in a `SendQueue`, as a single row for the first one or as a full list
 * that can be edited and reordered. Order, pause, sending and editing live in the queue's stores,
 * and the components keep just the folding and the drag marks. A press calls a method of the
 * queue, and the list is drawn again from the changed store. Text typed into an edit goes to the
 * queue at each change, so it outlives the field, but it becomes the message's content when the
 * edit is finished.
 */
import {
  ChevronDown,
  ChevronUp,
  Clock,
  GripVertical,
  Pause,
  Pencil,
  SendHorizontal,
  X,
} from 'lucide-react';
import { type DragEvent, type KeyboardEvent, useState } from 'react';
import { detectTextDirection } from '../../shell/texts/textDirection.ts';
import { classes } from '../../shell/classes.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { isEnter, isEscape } from '../../shell/ui/keys.ts';
import { useStore } from '../../lib/store.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { restoreHiddenSections, visibleMessageText } from '../../team/messageSections.ts';
import type { QueuedMessage, SendQueue } from './sendQueue.ts';

const messages = defineMessages({
  queuePaused: { id: 'messageQueue.queuePaused', defaultMessage: 'Queue Paused' },
  messageQueue: { id: 'messageQueue.messageQueue', defaultMessage: 'Message Queue' },
  messageCount: {
    id: 'messageQueue.messageCount',
    defaultMessage: '{count, plural, one {# message} other {# messages}} {status}',
  },
  waiting: { id: 'messageQueue.waiting', defaultMessage: 'waiting' },
  queued: { id: 'messageQueue.queued', defaultMessage: 'queued' },
  clearAll: { id: 'messageQueue.clearAll', defaultMessage: 'Clear All' },
  collapseQueue: { id: 'messageQueue.collapseQueue', defaultMessage: 'Collapse queue' },
  queuePausedExpanded: {
    id: 'messageQueue.queuePausedExpanded',
    defaultMessage: 'Queue paused by interruption. Use "Send Now" or add a new message to resume.',
  },
  save: { id: 'messageQueue.save', defaultMessage: 'Save' },
  cancel: { id: 'messageQueue.cancel', defaultMessage: 'Cancel' },
  clickToEdit: { id: 'messageQueue.clickToEdit', defaultMessage: '{content} (Click to edit)' },
  cannotSendWhileEditing: {
    id: 'messageQueue.cannotSendWhileEditing',
    defaultMessage: 'Cannot send while editing',
  },
  stopAndSend: {
    id: 'messageQueue.stopAndSend',
    defaultMessage: 'Stop current processing and send this message now',
  },
  removeFromQueue: {
    id: 'messageQueue.removeFromQueue',
    defaultMessage: 'Remove this message from queue',
  },
  dragToReorder: {
    id: 'messageQueue.dragToReorder',
    defaultMessage: 'Drag messages to reorder priority',
  },
  next: { id: 'messageQueue.next', defaultMessage: 'Next' },
});

/**
 * Counted in UTF-16 units. A text of 81 is cut to 80 plus three dots, while the button's title
 * still carries all of it.
 */
const LONGEST_LINE = 80;
/** A type of its own, so that no text field takes a dragged message for text. */
const DRAG_TYPE = 'application/x-orvane-queued-message';

/**
 * Rounds down at both steps: 59 seconds give 'now', 119 minutes give '1h', and two days give
 * '48h', as there is no larger unit. The age is worked out while rendering, so it stands still
 * until something else draws the entry again.
 */
function describeAge(timestamp: number): string {
  const minutes = Math.floor((Date.now() - timestamp) / 60_000);
  if (minutes < 1) return 'now';
  return minutes < 60 ? `${minutes}m` : `${Math.floor(minutes / 60)}h`;
}

/** What people read of a message; one of images alone has no text. */
const shownText = ({ content, images }: QueuedMessage): string =>
  visibleMessageText(content) || `${images.length} 张图片`;

/**
 * Handed down unchanged from the outer component to each entry, so all of them act on the same
 * queue and give up the focus in the same way.
 */
interface MessageQueueProps {
  queue: SendQueue;
  /** Gives the focus another place first, for a press after which the pressed button is gone. */
  leaving: (act: () => void) => () => void;
}

/**
 * Draws nothing for an empty queue. That also unmounts the component below along with its folding,
 * so the next message to wait starts as a single row again.
 */
export function MessageQueue(props: MessageQueueProps) {
  const [first] = useStore(props.queue.state).messages;
  return first && <WaitingMessages {...props} first={first} />;
}

/**
 * Decides between the row and the list. Opening the list needs no `leaving`, because the list
 * takes the focus itself: its collapse button or, with an edit open, the text field.
 */
function WaitingMessages({ queue, leaving, first }: MessageQueueProps & { first: QueuedMessage }) {
  const state = useStore(queue.state);
  const [isExpanded, setExpanded] = useState(false);
  // An open edit forces the list, since the row has no text field. This also covers an edit that
  // was already open in the queue when this component was mounted.
  if (isExpanded || state.editingId !== null) {
    return (
      <ExpandedQueue queue={queue} leaving={leaving} collapse={leaving(() => setExpanded(false))} />
    );
  }
  // The first message is the row itself, so three waiting messages show '+2', and a single one
  // shows no count.
  const others = state.messages.length - 1;
  // A message on its way out can be neither sent again nor removed, so both buttons are disabled
  // for it.
  const isSending = state.sendingIds.has(first.id);
  const text = shownText(first);
  // Expanding as well keeps the list open once the edit ends. With `editingId` alone it would fold
  // up at the moment of saving or cancelling.
  const edit = () => {
    setExpanded(true);
    queue.startEditing(first.id);
  };
  return (
    <div className="mb-2 flex h-8 items-center gap-1 rounded-md bg-background-secondary pr-1 pl-2 text-sm">
      {state.isPaused ? (
        <PausedMark />
      ) : (
        <GripVertical aria-hidden className="size-3.5 shrink-0 text-text-tertiary" />
      )}
      <span
        title={text}
        dir={detectTextDirection(text)}
        className={classes('min-w-0 flex-1 truncate', isSending && 'opacity-60')}
      >
        {text}
      </span>
      {others > 0 && (
        <Button variant="ghost" size="xs" onClick={() => setExpanded(true)}>
          +{others}
        </Button>
      )}
      <IconButton
        size="sm"
        label="立即发送排队消息"
        disabled={isSending}
        onClick={leaving(() => void queue.sendNow(first.id))}
      >
        <SendHorizontal />
      </IconButton>
      <IconButton size="sm" label="编辑排队消息" onClick={edit}>
        <Pencil />
      </IconButton>
      <IconButton
        size="sm"
        label="删除排队消息"
        disabled={isSending}
        onClick={leaving(() => queue.remove(first.id))}
      >
        <X />
      </IconButton>
      <IconButton size="sm" label="展开消息队列" onClick={() => setExpanded(true)}>
        <ChevronUp />
      </IconButton>
    </div>
  );
}

/**
 * Takes the place of the grip in the folded row. The header of the list says in words that the
 * queue is paused, so the icon there is hidden from screen readers, while this one needs a label.
 */
function PausedMark() {
  const { formatMessage } = useIntl();
  const label = formatMessage(messages.queuePaused);
  return (
    <span title={label} className="shrink-0">
      {/* oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- it is drawn in place */}
      <Pause role="img" aria-label={label} className="size-3.5 text-text-warning" />
    </span>
  );
}

/**
 * The open list. It holds the ids of the dragged message and of the one under it, not their
 * positions, so the marks stay with their messages if the queue changes during a drag.
 */
function ExpandedQueue({ queue, leaving, collapse }: MessageQueueProps & { collapse: () => void }) {
  const { formatMessage } = useIntl();
  const { messages: queued, isPaused, sendingIds, editingId } = useStore(queue.state);
  // Set from the start of a drag in this list to its end, which also tells our own drags from
  // those of files or text.
  const [dragged, setDragged] = useState<string>();
  // The message under the pointer, highlighted unless it is the dragged one itself.
  const [target, setTarget] = useState<string>();

  // Runs on a drop and again at the end of the drag, which also comes when the drag is given up
  // outside the list. Clearing twice does no harm.
  function endDrag(): void {
    setDragged(undefined);
    setTarget(undefined);
  }

  // Shared by dragging and the keyboard. `to` is the index that the message has afterwards,
  // whichever way it moves.
  function move(id: string, to: number): void {
    const moved = queued.find((message) => message.id === id);
    // Leaves the order alone when the message has gone from the queue meanwhile, when a key would
    // push it past either end (index -1 or the length), and when it is dropped on itself.
    if (!moved || !queued[to] || queued[to] === moved) return;
    // The message is taken out before it is put in, so `to` counts in the shortened list. In a, b,
    // c, moving a to 2 gives b, c and then b, c, a; moving c to 0 gives c, a, b.
    queue.reorder(queued.filter((message) => message !== moved).toSpliced(to, 0, moved));
  }

  function drop(event: DragEvent, to: number): void {
    const id = event.dataTransfer.getData(DRAG_TYPE);
    endDrag();
    // Something dragged from elsewhere carries no data of our type, so it is left to the browser.
    if (!id) return;
    event.preventDefault();
    move(id, to);
  }

  // Becomes the end of the count in the header, such as '3 messages waiting' when paused and '3
  // messages queued' otherwise.
  const status = formatMessage(isPaused ? messages.waiting : messages.queued);
  return (
    <section
      aria-label={formatMessage(messages.messageQueue)}
      className="mb-2 rounded-lg bg-background-secondary text-sm"
    >
      <header className="flex min-h-9 items-center gap-2 pr-1 pl-2.5">
        {isPaused ? (
          <Pause aria-hidden className="size-3.5 text-text-warning" />
        ) : (
          <Clock aria-hidden className="size-3.5 text-text-secondary" />
        )}
        <b>{formatMessage(isPaused ? messages.queuePaused : messages.messageQueue)}</b>
        <span className="min-w-0 flex-1 truncate text-xs text-text-secondary">
          {formatMessage(messages.messageCount, { count: queued.length, status })}
        </span>
        {queued.length > 1 && (
          <Button
            variant="ghost"
            size="xs"
            disabled={sendingIds.size > 0}
            onClick={leaving(() => queue.clear())}
          >
            {formatMessage(messages.clearAll)}
          </Button>
        )}
        <IconButton
          // oxlint-disable-next-line jsx-a11y/no-autofocus -- it takes the place of what opened the list
          autoFocus
          size="sm"
          label={formatMessage(messages.collapseQueue)}
          // A hidden edit would hold the queue up, and an ended one send the old text.
          disabled={editingId !== null}
          onClick={collapse}
        >
          <ChevronDown />
        </IconButton>
      </header>
      {isPaused && (
        <output className="block px-2.5 pb-1.5 text-xs text-pretty text-text-warning">
          {formatMessage(messages.queuePausedExpanded)}
        </output>
      )}
      <ol className="max-h-80 overflow-y-auto px-1 pb-1">
        {queued.map((message, index) => (
          // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- only dragging
          <li
            key={message.id}
            draggable={!sendingIds.has(message.id)}
            className={classes(
              'flex items-start gap-1.5 rounded-md px-1.5 py-1 hover:bg-background-tertiary',
              (sendingIds.has(message.id) || dragged === message.id) && 'opacity-60',
              target === message.id && target !== dragged && 'bg-background-tertiary',
            )}
            onDragStart={({ dataTransfer }) => {
              // The id travels with the drag, because `drop` reads it from the event and not from
              // the state.
              dataTransfer.setData(DRAG_TYPE, message.id);
              dataTransfer.effectAllowed = 'move';
              setDragged(message.id);
            }}
            onDragOver={(event) => {
              // Browsers hide the data of a drag until it is dropped, so the state has to tell
              // whether it is one of ours. A message being sent is no place to drop on either.
              if (!dragged || sendingIds.has(message.id)) return;
              // Cancelling this event is what permits a drop here; without it the browser would
              // send no drop event.
              event.preventDefault();
              setTarget(message.id);
            }}
            onDragLeave={() => setTarget(undefined)}
            onDragEnd={endDrag}
            onDrop={(event) => drop(event, index)}
          >
            <QueueEntry
              queue={queue}
              leaving={leaving}
              message={message}
              position={index + 1}
              moveBy={(step) => move(message.id, index + step)}
            />
          </li>
        ))}
      </ol>
      {queued.length > 1 && (
        <p className="px-2.5 pb-1.5 text-xs text-text-tertiary">
          {formatMessage(messages.dragToReorder)}
        </p>
      )}
    </section>
  );
}

/**
 * What an entry needs beyond the queue: its message and its place in the list as it was last
 * drawn.
 */
interface QueueEntryProps extends MessageQueueProps {
  message: QueuedMessage;
  /**
   * Counts from one, as it is shown; the first one is marked as next unless the queue is paused.
   */
  position: number;
  /**
   * Takes a distance from the present place, here -1 or 1, and ignores a step past the end.
   */
  moveBy: (step: number) => void;
}

/**
 * Shows one message as a button that opens its edit, or as the text field while it is edited. The
 * field gets the visible text alone, so a save passes through `restoreHiddenSections` with the old
 * content before it reaches the queue; a cancel passes undefined. `leaving` gives back a function,
 * which is called at once there because the field calls `finish` itself.
 */
function QueueEntry({ queue, leaving, message, position, moveBy }: QueueEntryProps) {
  const { formatMessage } = useIntl();
  const { isPaused, sendingIds, editingId } = useStore(queue.state);
  const isSending = sendingIds.has(message.id);
  // The queue has a single `editingId`, so at most one entry shows a field, and opening another
  // entry closes this one.
  const isEditing = editingId === message.id;
  const text = shownText(message);

  /** Does by keyboard what dragging does. */
  function answerKey(event: KeyboardEvent): void {
    // Undefined for other keys and without Alt, so that Enter and Space still press the button.
    // Alt+ArrowUp on the third entry (index 2) gives -1 and moves it to index 1.
    const step = event.altKey ? { ArrowUp: -1, ArrowDown: 1 }[event.key] : undefined;
    if (!step) return;
    event.preventDefault();
    moveBy(step);
  }

  return (
    <>
      <span className="flex h-6 shrink-0 items-center gap-0.5 text-xs text-text-tertiary tabular-nums">
        {!isSending && <GripVertical aria-hidden className="size-3.5 cursor-grab" />}
        {position}
      </span>
      {isEditing ? (
        <EditField
          queue={queue}
          id={message.id}
          text={visibleMessageText(message.content)}
          isDisabled={isSending}
          finish={(edited) =>
            leaving(() =>
              queue.finishEditing(
                edited === undefined ? undefined : restoreHiddenSections(message.content, edited),
              ),
            )()
          }
        />
      ) : (
        <button
          type="button"
          dir={detectTextDirection(text)}
          title={formatMessage(messages.clickToEdit, { content: text })}
          aria-keyshortcuts="Alt+ArrowUp Alt+ArrowDown"
          onKeyDown={answerKey}
          className="min-h-6 min-w-0 flex-1 rounded-sm text-start text-pretty"
          onClick={() => queue.startEditing(message.id)}
        >
          {text.length > LONGEST_LINE ? `${text.slice(0, LONGEST_LINE)}...` : text}
        </button>
      )}
      <span className="flex h-6 shrink-0 items-center gap-1.5 text-xs text-text-tertiary tabular-nums">
        {position === 1 && !isPaused && (
          <span className="rounded-sm bg-background-tertiary px-1.5 text-text-secondary">
            {formatMessage(messages.next)}
          </span>
        )}
        {describeAge(message.timestamp)}
      </span>
      <IconButton
        size="sm"
        label={formatMessage(isEditing ? messages.cannotSendWhileEditing : messages.stopAndSend)}
        disabled={isEditing || isSending}
        onClick={leaving(() => void queue.sendNow(message.id))}
      >
        <SendHorizontal />
      </IconButton>
      <IconButton
        size="sm"
        label={formatMessage(messages.removeFromQueue)}
        disabled={isSending}
        onClick={leaving(() => queue.remove(message.id))}
      >
        <X />
      </IconButton>
    </>
  );
}

interface EditFieldProps {
  queue: SendQueue;
  /** The message, and its text as it was. */
  id: string;
  text: string;
  /**
   * Set while the message is being sent. It turns off the field and Save, but Cancel can still be
   * pressed.
   */
  isDisabled: boolean;
  /** Without a text the message stays as it was. */
  finish: (text?: string) => void;
}

/**
 * Kept outside the component so that React sees the same ref at each render and calls it on
 * mounting and, with null, on unmounting. A function made anew while rendering would run after
 * each keystroke and throw the caret to the end.
 */
const putCaretLast = (field: HTMLTextAreaElement | null) =>
  field?.setSelectionRange(field.value.length, field.value.length);

/**
 * Holds no text of its own. What is typed goes to `queue.edits` and comes back from there, so a
 * field that was closed and opened again shows the unsaved text.
 */
function EditField({ queue, id, text, isDisabled, finish }: EditFieldProps) {
  const { formatMessage } = useIntl();
  const edited = useStore(
    queue.edits,
    (edits) => edits.find((edit) => edit.id === id)?.text ?? text,
  );
  // Escape gives the change up, and Enter with Ctrl or Cmd saves it. A plain Enter falls through
  // to the browser and starts a new line.
  const keys = (event: KeyboardEvent) => {
    if (isEscape(event)) finish();
    else if (isEnter(event) && (event.ctrlKey || event.metaKey)) finish(edited);
    else return;
    event.preventDefault();
    // Keeps a handled key from React handlers further up, for which Escape or Enter could mean
    // something else.
    event.stopPropagation();
  };
  return (
    <div className="min-w-0 flex-1">
      <textarea
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- the user has just asked for it
        autoFocus
        ref={putCaretLast}
        aria-label={formatMessage(messages.messageQueue)}
        rows={Math.min(4, Math.max(1, Math.ceil(text.length / 60)))}
        disabled={isDisabled}
        value={edited}
        className="block w-full resize-none rounded-sm border border-border-tertiary bg-background-primary px-2 py-1"
        onChange={({ target }) => queue.edit(id, target.value)}
        onKeyDown={keys}
      />
      <div className="mt-1 flex gap-1">
        <Button size="xs" disabled={isDisabled || !edited.trim()} onClick={() => finish(edited)}>
          {formatMessage(messages.save)}
        </Button>
        <Button size="xs" variant="ghost" onClick={() => finish()}>
          {formatMessage(messages.cancel)}
        </Button>
      </div>
    </div>
  );
}
