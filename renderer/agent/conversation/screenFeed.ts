import type { AcpChatSessionSnapshot } from './snapshot.ts';

interface ChatSessionReader {
  getSnapshot(sessionId: string): AcpChatSessionSnapshot | undefined;
  subscribe(sessionId: string, listener: (snapshot: AcpChatSessionSnapshot) => void): () => void;
}

/** A hidden window draws no frames, but what it shows is read by others too. */
const LONGEST_WAIT_MS = 100;

function onNextFrame(callback: () => void): void {
  let isDone = false;
  const run = () => {
    if (isDone) return;
    isDone = true;
    clearTimeout(timer);
    callback();
  };
  const timer = setTimeout(run, LONGEST_WAIT_MS);
  if (typeof requestAnimationFrame === 'function') requestAnimationFrame(run);
}

/** The answer has only grown: everything a screen acts upon is as before. */
function isMoreOfTheAnswer(before: AcpChatSessionSnapshot, after: AcpChatSessionSnapshot): boolean {
  return (
    after.chatState === 'streaming' &&
    before.chatState === 'streaming' &&
    before.session === after.session &&
    before.sessionLoadError === after.sessionLoadError &&
    before.activePromptAttemptId === after.activePromptAttemptId &&
    before.activeRunId === after.activeRunId &&
    before.pendingCancelPromptAttemptId === after.pendingCancelPromptAttemptId
  );
}

interface Feed {
  shown: AcpChatSessionSnapshot | undefined;
  readonly listeners: Set<() => void>;
  readonly close: () => void;
}

/**
 * Hands the snapshots of a session on to screens. All screens of a session see the same one; while
 * an answer streams, it changes at most once a frame, however many chunks arrive.
 */
export function createScreenFeeds(store: ChatSessionReader, waitForFrame = onNextFrame) {
  const feeds = new Map<string, Feed>();

  function openFeed(sessionId: string): Feed {
    let isWaiting = false;
    const feed: Feed = {
      shown: store.getSnapshot(sessionId),
      listeners: new Set(),
      close: store.subscribe(sessionId, (snapshot) => {
        if (!feed.shown || !isMoreOfTheAnswer(feed.shown, snapshot)) return show();
        if (isWaiting) return;
        isWaiting = true;
        waitForFrame(() => {
          isWaiting = false;
          show();
        });
      }),
    };
    const show = () => {
      const snapshot = store.getSnapshot(sessionId);
      if (snapshot === feed.shown) return;
      feed.shown = snapshot;
      for (const listener of feed.listeners) listener();
    };
    feeds.set(sessionId, feed);
    return feed;
  }

  return {
    open: (sessionId: string) => ({
      getSnapshot: () => (feeds.get(sessionId) ?? { shown: store.getSnapshot(sessionId) }).shown,
      subscribe: (listener: () => void) => {
        const feed = feeds.get(sessionId) ?? openFeed(sessionId);
        feed.listeners.add(listener);
        return () => {
          feed.listeners.delete(listener);
          if (feed.listeners.size > 0 || feeds.get(sessionId) !== feed) return;
          feed.close();
          feeds.delete(sessionId);
        };
      },
    }),
  };
}

interface ScreenFeed {
  readonly getSnapshot: () => AcpChatSessionSnapshot | undefined;
  readonly subscribe: (listener: () => void) => () => void;
}

/**
 * The feed for what takes long to draw: after each new snapshot it pauses for as many milliseconds
 * as `pauseOf` says, and goes on with a frame. What is drawn between two frames is laid out twice.
 */
export function pausing(
  feed: ScreenFeed,
  pauseOf: (snapshot: AcpChatSessionSnapshot | undefined) => number,
): ScreenFeed {
  let shown = feed.getSnapshot();
  return {
    getSnapshot: () => shown,
    subscribe(listener) {
      let isPausing = false;
      let isOver = false;
      const show = () => {
        isPausing = false;
        const snapshot = feed.getSnapshot();
        if (isOver || snapshot === shown) return;
        shown = snapshot;
        isPausing = true;
        setTimeout(() => onNextFrame(show), pauseOf(snapshot));
        listener();
      };
      const leave = feed.subscribe(() => {
        if (!isPausing) show();
      });
      // Something may have come since the first drawing.
      show();
      return () => {
        isOver = true;
        leave();
      };
    },
  };
}
