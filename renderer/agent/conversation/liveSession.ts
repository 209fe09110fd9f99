import { useMemo, useSyncExternalStore } from 'react';
import { acpChatSessionStore } from './chatSessionStore.ts';
import type { AcpChatSessionSnapshot } from './snapshot.ts';
import type { Message, MessageContent } from '../message.ts';
import { createScreenFeeds, pausing } from './screenFeed.ts';

const feeds = createScreenFeeds(acpChatSessionStore);

const ACTIVITY_STEP_MS = 1_000;

function growingText(part: MessageContent | undefined): string | undefined {
  if (part?.type === 'text') return part.text;
  return part?.type === 'thinking' ? part.thinking : undefined;
}

const hasWords = (text: string): boolean => text.trim() !== '';

/** The newer message only says more at its end. The first visible word counts as a change. */
function hasOnlyGrown(before: Message, after: Message): boolean {
  const last = before.content.length - 1;
  const text = growingText(before.content[last]);
  const newText = growingText(after.content[last]);
  return (
    before.role === 'assistant' &&
    before.id === after.id &&
    before.metadata === after.metadata &&
    before.content.length === after.content.length &&
    before.content[last]?.type === after.content[last]?.type &&
    text !== undefined &&
    newText !== undefined &&
    // Looking into the newer text would join all its pieces, each time.
    newText.length >= text.length &&
    (hasWords(text) || !hasWords(newText)) &&
    before.content.every((part, index) => index === last || part === after.content[index])
  );
}

function isSettled(before: AcpChatSessionSnapshot, after: AcpChatSessionSnapshot): boolean {
  if (
    before.chatState !== after.chatState ||
    before.session !== after.session ||
    before.sessionLoadError !== after.sessionLoadError ||
    before.activePromptAttemptId !== after.activePromptAttemptId ||
    before.activeRunId !== after.activeRunId ||
    before.pendingCancelPromptAttemptId !== after.pendingCancelPromptAttemptId ||
    before.progressMessage !== after.progressMessage ||
    before.tokenState !== after.tokenState ||
    before.notifications !== after.notifications
  ) {
    return false;
  }
  const messages = after.messages;
  if (before.messages === messages) return true;
  const last = messages.length - 1;
  return (
    before.messages.length === messages.length &&
    before.messages.every((message, index) => {
      const newer = messages[index];
      return message === newer || (index === last && !!newer && hasOnlyGrown(message, newer));
    })
  );
}

/** The session as it is now; while an answer streams, at most one new snapshot a frame. */
export function useAcpChatSessionSnapshot(sessionId: string): AcpChatSessionSnapshot | undefined {
  const feed = useMemo(() => feeds.open(sessionId), [sessionId]);
  return useSyncExternalStore(feed.subscribe, feed.getSnapshot);
}

/** Follows a value worked out of the session; `select` gets the value given before. */
function useFollowed<Value>(
  sessionId: string,
  select: (
    snapshot: AcpChatSessionSnapshot | undefined,
    before: Value | undefined,
  ) => Value | undefined,
  isFollowing = true,
  pauseOf?: (snapshot: AcpChatSessionSnapshot | undefined) => number,
): Value | undefined {
  const { subscribe, read } = useMemo(() => {
    if (!isFollowing) return { subscribe: () => () => undefined, read: () => undefined };
    const feed = pauseOf ? pausing(feeds.open(sessionId), pauseOf) : feeds.open(sessionId);
    let seen: AcpChatSessionSnapshot | undefined;
    let value: Value | undefined;
    return {
      subscribe: feed.subscribe,
      read: () => {
        const snapshot = feed.getSnapshot();
        if (snapshot === seen) return value;
        seen = snapshot;
        value = select(snapshot, value);
        return value;
      },
    };
  }, [sessionId, select, isFollowing, pauseOf]);
  return useSyncExternalStore(subscribe, read);
}

/** The load has begun and brought nothing yet: screens show that without a snapshot. */
const isBlank = ({ session, messages, chatState }: AcpChatSessionSnapshot): boolean =>
  chatState === 'loadingConversation' && !session && messages.length === 0;

/** The last comparison: with each frame, all that follow a session make the same one in turn. */
let compared: { before: AcpChatSessionSnapshot; after: AcpChatSessionSnapshot; isSame: boolean };

function selectSettled(
  snapshot: AcpChatSessionSnapshot | undefined,
  before: AcpChatSessionSnapshot | undefined,
): AcpChatSessionSnapshot | undefined {
  if (!snapshot || isBlank(snapshot)) return undefined;
  if (!before) return snapshot;
  if (compared?.before !== before || compared.after !== snapshot) {
    compared = { before, after: snapshot, isSame: isSettled(before, snapshot) };
  }
  return compared.isSame ? before : snapshot;
}

/**
 * The session as it is, but for the text that grows at its end: that text alone never draws the
 * conversation again. Its view reads it with `useGrowingMessage`.
 */
export function useSettledSession(sessionId: string): AcpChatSessionSnapshot | undefined {
  return useFollowed(sessionId, selectSettled);
}

const DRAW_MS = 50;
const LONG_TEXT = 16_000;
const DRAW_LONG_MS = 250;

/** A long text takes longer to read and to draw, and thoughts are seldom read along. */
function drawingPause(snapshot: AcpChatSessionSnapshot | undefined): number {
  const part = snapshot?.messages.at(-1)?.content.at(-1);
  const isShort = part?.type === 'text' && part.text.length <= LONG_TEXT;
  return isShort ? DRAW_MS : DRAW_LONG_MS;
}

/** The last message with what has arrived of it, as long as it grows; new some times a second. */
export function useGrowingMessage(sessionId: string, shown: Message, isGrowing: boolean): Message {
  const select = useMemo(
    () => (snapshot: AcpChatSessionSnapshot | undefined, before: Message | undefined) => {
      const newest = snapshot?.messages.at(-1);
      return newest && hasOnlyGrown(shown, newest) ? newest : before;
    },
    [shown],
  );
  const newest = useFollowed(sessionId, select, isGrowing, drawingPause);
  return (isGrowing && newest) || shown;
}

/** When the running turn last gave a sign of life; a new time is told at most once a second. */
const selectActivity = (
  snapshot: AcpChatSessionSnapshot | undefined,
  before: number | undefined,
) => {
  const time = snapshot?.lastRunActivityAt;
  return time && before && time - before < ACTIVITY_STEP_MS ? before : time;
};

export function useLastActivity(sessionId: string): number | undefined {
  return useFollowed(sessionId, selectActivity);
}
