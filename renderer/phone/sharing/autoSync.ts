/** Keeps shared chats in step with the phone while nobody looks at their panel. */
import {
  type AutoSyncGrants,
  longestSharedText,
  redactSharedText,
  type SharePage,
  type ShareRow,
} from '../../../shared/phoneSharing.ts';
import { appEvents, listenAppEvent } from '../../agent/appEvents.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { acpChatSessionStore } from '../../agent/conversation/chatSessionStore.ts';
import type { AcpChatSessionSnapshot } from '../../agent/conversation/snapshot.ts';
import { type Message, startsTurn } from '../../agent/message.ts';
import { mobileLinkRequest, publishPhoneRows, sessionProjectScope } from './phoneLinks.ts';
import { buildTranscriptRows, type CandidateRow, checkPage, mergeShareRows } from './shareRows.ts';

/**
 * The wait after a round: 30 s with no grants, 6 s with some, 10 s after a failure. It starts when
 * the round has ended, so rounds of one chain do not overlap.
 */
const IDLE_ROUND_MS = 30_000;
const ROUND_MS = 6_000;
const FAILED_ROUND_MS = 10_000;
/**
 * Events close together lead to one round, as each restart clears the timer of the one before.
 */
const RESTART_MS = 100;
const LONGEST_TIMER_MS = 2_147_000_000;
const MOST_ROWS = 6;

type Grant = AutoSyncGrants['grants'][number];
type GrantOwner = Omit<AutoSyncGrants, 'grants'>;

interface AutoSyncCursor {
  /** Another share has another key. */
  key: string;
  rows: readonly ShareRow[];
  /**
   * Sent as afterSeq, so that the next page begins where the last one ended.
   */
  nextSeq: number;
  /** Rows that need no sending: older than the grant, or on the phone already. */
  local: Set<string>;
}

/** The pieces of a row that is too long for one message; no character is cut in two. */
function splitRow(row: CandidateRow): CandidateRow[] {
  const { id, content } = row;
  if (content.length <= longestSharedText) return [row];
  const pieces: CandidateRow[] = [];
  // Ids come from the row's id and the piece's number, so the same text gives the same ids in each
  // round and sent pieces are recognised. With a limit of 10 and a surrogate pair at 9 and 10, the
  // first piece ends before 9 and the next starts with the whole pair.
  for (let start = 0, number = 1; start < content.length; number++) {
    let end = Math.min(start + longestSharedText, content.length);
    if (end < content.length && /[\uD800-\uDBFF]/.test(content.charAt(end - 1))) end -= 1;
    // What stood inside a word may begin a piece, and then be something to hide.
    const piece = redactSharedText(content.slice(start, end));
    pieces.push({ ...row, id: `${id}:part${number}`, content: piece });
    start = end;
  }
  return pieces.filter((piece) => piece.content !== '');
}

export function buildAutoSyncBatch(
  messages: readonly Message[],
  local: ReadonlySet<string>,
  since: number,
): CandidateRow[] {
  const batch: CandidateRow[] = [];
  for (const row of buildTranscriptRows(messages)) {
    if (batch.length >= MOST_ROWS) break;
    if (local.has(row.id) || row.created < since) continue;
    // Once pieces of a long row are on the phone, their ids are in local, but not the row's own.
    // So the row is split again and the rest follows: five rows plus four pieces make nine, six go
    // now and three next time.
    batch.push(...splitRow(row).filter(({ id }) => !local.has(id)));
  }
  return batch.slice(0, MOST_ROWS);
}

const isLasting = ({ expiresAt }: Grant) => expiresAt * 1_000 > Date.now();

/** The session as this window has it, when it may be followed. */
function findSession({ sessionId }: Grant): AcpChatSessionSnapshot | undefined {
  // An archived, failed or still loading session gives undefined, and syncSession then drops it.
  const snapshot = acpChatSessionStore.getSnapshot(sessionId);
  const isOpen =
    snapshot?.session?.id === sessionId &&
    !snapshot.session.archived_at &&
    !snapshot.sessionLoadError &&
    snapshot.chatState !== 'loadingConversation';
  return isOpen ? snapshot : undefined;
}

const scopeOf = ({ session }: AcpChatSessionSnapshot) =>
  sessionProjectScope(session?.working_dir, session?.project_id);

const isIdle = ({ activeRunId, activePromptAttemptId, chatState }: AcpChatSessionSnapshot) =>
  !activeRunId && !activePromptAttemptId && chatState === 'idle';

/** Runs until the returned function is called. */
export function runPhoneAutoSync(): () => void {
  // One cursor and at most one expiry timer per session id. A round asks for the grants, drops
  // sessions no longer granted, then has syncSession read and send for one grant after the other.
  const cursors = new Map<string, AutoSyncCursor>();
  const ends = new Map<string, ReturnType<typeof setTimeout>>();
  let nextRound: ReturnType<typeof setTimeout>;
  /** Changes when everything begins anew; what runs for an older one stops by itself. */
  let generation = 0;

  // Removing the cursor also makes isValid false in a sync still under way, so its late answer
  // cannot publish rows again.
  function drop(sessionId: string): void {
    clearTimeout(ends.get(sessionId));
    ends.delete(sessionId);
    cursors.delete(sessionId);
    publishPhoneRows(sessionId, []);
  }

  function follow(
    grant: Grant,
    owner: GrantOwner,
    snapshot: AcpChatSessionSnapshot,
  ): AutoSyncCursor {
    const { sessionId, shareId, since, expiresAt } = grant;
    // Another account, space, share, start time or project gives another key, and following starts
    // from nothing.
    const key = JSON.stringify([owner.owner, owner.spaceId, shareId, since, scopeOf(snapshot)]);
    const known = cursors.get(sessionId);
    if (known?.key === key) return known;
    drop(sessionId);
    // Rows already in the chat count as local, so following begins with what is written from here
    // on.
    const local = new Set(buildTranscriptRows(snapshot.messages).map(({ id }) => id));
    const cursor: AutoSyncCursor = { key, rows: [], nextSeq: 0, local };
    cursors.set(sessionId, cursor);
    const left = expiresAt * 1_000 - Date.now();
    // An end too far off gets no timer; the isLasting test in each round catches it instead.
    if (left < LONGEST_TIMER_MS)
      ends.set(
        sessionId,
        setTimeout(() => drop(sessionId), left),
      );
    return cursor;
  }

  async function syncSession(grant: Grant, owner: GrantOwner, isAlive: () => boolean) {
    const { sessionId, shareId, since } = grant;
    const snapshot = findSession(grant);
    if (!snapshot || !isLasting(grant)) return drop(sessionId);
    const cursor = follow(grant, owner, snapshot);
    const scope = scopeOf(snapshot);
    const isValid = () => isAlive() && cursors.get(sessionId) === cursor && isLasting(grant);

    /** Sends the rows and reads what is new; answers the version of the share. */
    async function exchange(rows: CandidateRow[], expectedVersion?: number): Promise<number> {
      let messages = rows;
      // The first request carries the rows; those for further pages carry none, so one exchange
      // does not send them twice.
      for (;;) {
        if (!isValid()) throw new Error('The share is no longer followed.');
        const page = await mobileLinkRequest<SharePage>(owner.username, {
          op: 'auto-sync',
          sessionId,
          ...scope,
          owner: owner.owner,
          spaceId: owner.spaceId,
          shareId,
          since,
          afterSeq: cursor.nextSeq,
          expectedVersion,
          messages,
        });
        // The grant or the cursor may have ended during the wait, and a page for a dropped one
        // must not be stored.
        if (!isValid()) throw new Error('The share is no longer followed.');
        checkPage(page, cursor.nextSeq);
        // Rows that the share lists as coming from this computer are kept out of later batches.
        for (const { id, origin } of page.messages) if (origin === 'desktop') cursor.local.add(id);
        cursor.rows = mergeShareRows(cursor.rows, page);
        cursor.nextSeq = page.nextSeq;
        if (!page.hasMore) return page.version;
        messages = [];
      }
    }

    try {
      const version = await exchange([]);
      const current = findSession(grant);
      const isSame = current && JSON.stringify(scopeOf(current)) === JSON.stringify(scope);
      // Sends only if the whole share has been read, so that local is complete, and if the chat is
      // idle, since a growing answer would go out half done. The session was looked up anew
      // because it may have changed during the read.
      if (isSame && isIdle(current) && version === cursor.nextSeq) {
        const batch = buildAutoSyncBatch(current.messages, cursor.local, since);
        if (batch.length > 0) await exchange(batch, version);
      }
      if (!isValid()) return;
      const now = findSession(grant) ?? snapshot;
      // With an empty id, the section under the chat starts folded.
      const hasGoneOn = cursor.rows.at(-1)?.origin === 'desktop' || !isIdle(now);
      publishPhoneRows(
        sessionId,
        cursor.rows.filter(({ origin }) => origin === 'cloud'),
        hasGoneOn ? '' : now.messages.findLast(startsTurn)?.id,
      );
    } catch {
      // The cursor stays, so the next round reads on from nextSeq.
      if (isValid()) publishPhoneRows(sessionId, []);
    }
  }

  async function runRound(): Promise<void> {
    const started = generation;
    const isAlive = () => started === generation;
    let delayMs = IDLE_ROUND_MS;
    try {
      const state = await mobileLinkRequest<Partial<AutoSyncGrants>>('', { op: 'auto-state' });
      if (!isAlive()) return;
      const { grants = [], owner = '', username = '', spaceId = null } = state;
      const granted = new Set(grants.map(({ sessionId }) => sessionId));
      for (const sessionId of cursors.keys()) if (!granted.has(sessionId)) drop(sessionId);
      if (grants.length > 0) delayMs = ROUND_MS;
      for (const grant of grants) {
        if (isAlive()) await syncSession(grant, { owner, username, spaceId }, isAlive);
      }
    } catch {
      if (isAlive()) for (const sessionId of cursors.keys()) publishPhoneRows(sessionId, []);
      delayMs = FAILED_ROUND_MS;
    }
    // After a restart the newer round has its own timer; without this test two chains of rounds
    // would run side by side.
    if (isAlive()) nextRound = setTimeout(() => void runRound(), delayMs);
  }

  function reset(): void {
    // A round still waiting for an answer sees the new number and stops without planning another.
    generation += 1;
    clearTimeout(nextRound);
    for (const sessionId of cursors.keys()) drop(sessionId);
  }
  function restart(): void {
    reset();
    nextRound = setTimeout(() => void runRound(), RESTART_MS);
  }

  const stops = [
    listenAppEvent(appEvents.BILLING_CHANGED, restart),
    listenAppEvent(appEvents.MOBILE_GRANTS_CHANGED, restart),
    desktopBridge.onAccessDefaultChanged(restart),
  ];
  void runRound();
  return () => {
    reset();
    stops.forEach((stop) => stop());
  };
}
