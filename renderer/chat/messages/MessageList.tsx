/*
 * Draws a conversation from its messages. The messages first become row contexts, then pieces:
 * single rows, turns, model changes and the fold that stands for a hidden middle. Pieces are drawn
 * a few at a time from the end, so a long chat shows its latest part first. Opening the fold, by
 * its button or by a search, rebuilds the pieces with the middle in place and draws that from the
 * fold onwards. What the rows share goes down through a context.
 */
import { ChevronsUpDown } from 'lucide-react';
import {
  memo,
  type RefObject,
  use,
  useCallback,
  useEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react';
import { desktopBridge } from '../../agent/bridge.ts';
import type { ToolNotification } from '../../agent/conversation/snapshot.ts';
import type { Message } from '../../agent/message.ts';
import {
  getPermissionRequestOptions,
  getPermissionRequestsVersion,
  subscribePermissionRequests,
} from '../../agent/decisions/permissions.ts';
import { useModelSwitchState } from '../../agent/conversation/modelSwitches.ts';
import { modelDisplayName } from '../../models/predefinedModels.ts';
import { stillGrowing } from '../../shell/find/searchHighlighter.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { buildConversation, type ConversationPiece, countHidden } from './conversation.ts';
import { buildMessageRowContexts } from './messageRows.ts';
import { type ConversationScope, ConversationScopeContext, MessageRow } from './MessageRow.tsx';
import { ModelChangedDivider } from './ModelChangedDivider.tsx';
import { DelegationContext } from '../../workspace/delegation.ts';
import { TaskTurn } from './TaskTurn.tsx';
import { useGradual } from '../useGradual.ts';

const messageListMessages = defineMessages({
  hiddenMessages: {
    id: 'messageList.hiddenMessages',
    defaultMessage: '{count, plural, one {# message hidden} other {# messages hidden}}',
  },
  showAllMessages: { id: 'messageList.showAllMessages', defaultMessage: 'Show all' },
});

/** Drawn at once: what a tall window can show. */
const FIRST_PIECES = 8;
const MORE_PIECES = 8;

type Notifications = ReadonlyMap<string, readonly ToolNotification[]>;
/**
 * One shared empty map and one shared empty list, so that "nothing" is the same object at each
 * render. A fresh list would make the memo of `pieces` run again every time.
 */
const noNotifications: Notifications = new Map();
const noChanges: never[] = [];

/** Looking for a text must find it in all messages of the chat on screen, where `end` is. */
function useRevealOnFind(
  isFolded: boolean,
  end: RefObject<HTMLElement | null>,
  reveal: () => void,
): void {
  useEffect(() => {
    if (!isFolded) return;
    // What `on` returns is handed to React as the cleanup, so the listener goes when the fold
    // opens or the list is removed.
    return desktopBridge.on('find-command', () => {
      // A chat that is mounted but not displayed fails this check and keeps its fold.
      if (end.current?.checkVisibility()) reveal();
    });
  }, [isFolded, end, reveal]);
}

interface PieceProps {
  piece: ConversationPiece;
  notifications: Notifications;
  reveal: () => void;
}

/**
 * A lone row gets the empty map, as tool news is passed on to turns alone.
 */
function Piece({ piece, notifications, reveal }: PieceProps) {
  const { formatMessage } = useIntl();
  switch (piece.kind) {
    case 'row':
      return <MessageRow row={piece.row} notifications={noNotifications} />;
    case 'turn':
      return <TaskTurn turn={piece.turn} notifications={notifications} />;
    case 'modelChange':
      return (
        <ModelChangedDivider
          from={modelDisplayName(piece.change.from)}
          to={modelDisplayName(piece.change.to)}
        />
      );
    // The fold is the one kind left, so `hiddenCount` is known to exist here.
    default:
      return (
        <div className="flex items-center justify-center gap-2 text-sm text-text-secondary">
          <ChevronsUpDown aria-hidden className="size-3.5" />
          {formatMessage(messageListMessages.hiddenMessages, { count: piece.hiddenCount })}
          <Button size="xs" variant="outline" onClick={reveal}>
            {formatMessage(messageListMessages.showAllMessages)}
          </Button>
        </div>
      );
  }
}

/** Only what the tools of this turn reported: news of one tool leaves the other turns alone. */
function notificationsOf(piece: ConversationPiece, all: Notifications): Notifications {
  if (piece.kind !== 'turn' || all.size === 0) return noNotifications;
  // Calls without news are dropped, so a turn with calls a and b and news for b gets a map with b
  // alone. The map is new at each render, but `TaskTurn` compares its props by content and is not
  // drawn again for an equal one.
  const own = piece.turn.rows
    .flatMap(({ context }) => context.toolStates)
    .flatMap(({ requestId }) => {
      const list = all.get(requestId);
      return list ? [[requestId, list] as const] : [];
    });
  return own.length > 0 ? new Map(own) : noNotifications;
}

interface MessageListProps extends ConversationScope {
  messages: readonly Message[];
  /** The keys are tool call ids. */
  toolCallNotifications: Notifications;
  /** The agent works. */
  isStreamingMessage: boolean;
}

export const MessageList = memo(function MessageList({
  messages,
  toolCallNotifications,
  isStreamingMessage: isBusy,
  sessionId,
  onMessageUpdate,
  submitElicitationResponse,
  hidePendingElicitation,
  employee,
  runsElsewhere,
}: MessageListProps) {
  /** How many pieces stood behind the fold when the middle was asked for. */
  const [behindFold, setBehindFold] = useState<number>();
  // Compared with undefined because 0 is a valid count: the fold may have been the last piece.
  const isRevealed = behindFold !== undefined;
  const modelChanges = useModelSwitchState(sessionId)?.changes ?? noChanges;
  // Permission requests live outside React. The version redraws the list when they change and, as
  // a dependency below, makes the contexts ask for the options again.
  const requestsVersion = useSyncExternalStore(
    subscribePermissionRequests,
    getPermissionRequestsVersion,
  );
  const { byRequest, notices } = use(DelegationContext);
  const contexts = useMemo(
    () =>
      buildMessageRowContexts(
        messages,
        ({ id, generation = '' }) =>
          Boolean(getPermissionRequestOptions(sessionId, id, generation)),
        byRequest,
      ),
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- the version stands for the requests
    [messages, sessionId, requestsVersion, byRequest],
  );
  // Runs after the contexts, which it takes in. `isRevealed` decides whether the middle comes as a
  // fold or as its own pieces.
  const pieces = useMemo(
    () =>
      buildConversation({
        messages,
        contexts,
        modelChanges,
        isBusy,
        runsElsewhere,
        isRevealed,
        notices,
      }),
    [messages, contexts, modelChanges, isBusy, runsElsewhere, isRevealed, notices],
  );
  const foldAt = pieces.findIndex(({ kind }) => kind === 'fold');
  // With 10 pieces and the fold at index 3, 6 stand behind it. This is counted from the end
  // because opening the fold changes the indexes in front of those pieces but not their distance
  // from the end.
  const behind = pieces.length - foldAt - 1;
  const reveal = useCallback(() => setBehindFold(behind), [behind]);
  const end = useRef<HTMLElement>(null);
  useRevealOnFind(!isRevealed && countHidden(messages, notices) > 0, end, reveal);
  // The number of pieces not drawn yet; it falls to 0 as the drawing goes on.
  const left = useGradual(pieces.length, FIRST_PIECES, MORE_PIECES);
  // A conversation is drawn from its end, but its middle goes on from where the reader asked for it.
  const drawnEnd = isRevealed ? Math.max(left, pieces.length - behindFold) : left;
  // Kept as one object while its parts stay the same. A new context value would redraw each row
  // that reads it, past the row's own memo.
  const scope = useMemo(
    () => ({
      sessionId,
      onMessageUpdate,
      submitElicitationResponse,
      hidePendingElicitation,
      employee,
      runsElsewhere,
    }),
    [
      sessionId,
      onMessageUpdate,
      submitElicitationResponse,
      hidePendingElicitation,
      employee,
      runsElsewhere,
    ],
  );
  // The undrawn pieces are cut out just before `drawnEnd`. Folded, with 30 pieces and 22 left, 0
  // to 21 are missing. Revealed, with 100 pieces, 12 behind the fold and 40 left, `drawnEnd` is 88
  // and 48 to 87 are missing, so the middle grows downwards from the fold. The maximum above keeps
  // the start of the cut from going below 0.
  return (
    <ConversationScopeContext value={scope}>
      {left > 0 && <div hidden {...stillGrowing} />}
      {pieces.toSpliced(drawnEnd - left, left).map((piece) => (
        <section
          key={piece.key}
          ref={piece === pieces.at(-1) ? end : null}
          className="ov-piece"
          data-kind={piece.kind}
        >
          <Piece
            piece={piece}
            notifications={notificationsOf(piece, toolCallNotifications)}
            reveal={reveal}
          />
        </section>
      ))}
    </ConversationScopeContext>
  );
});
