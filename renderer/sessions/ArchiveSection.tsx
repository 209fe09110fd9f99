/*
 * Shows the archived sessions in a section that can be folded. While it is open, `followArchive`
 * reads the archive and reads it again on each 'archive' change, and the answer lands in
 * `fetched`. What is displayed merges `fetched` with the `recent` sessions from the props and
 * filters both by the sidebar state. A restored or deleted session is dropped from `fetched`
 * directly, without waiting for another read.
 */
import { Archive, ChevronDown, ChevronRight } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import { appEvents, listenAppEvent } from '../agent/appEvents.ts';
import { acpListArchivedSessions, type SessionListItem } from '../agent/session/sessions.ts';
import { useSidebarState } from './sidebarState.ts';
import { latestOnly } from '../lib/latestOnly.ts';
import { toast } from '../shell/toasts/toasts.ts';
import { restoreSession } from './sessionActions.ts';
import { isArchived } from './sidebarGroups.ts';

/** Calls `onList` with the archived sessions, now and after each change. */
function followArchive(onList: (sessions: readonly SessionListItem[] | null) => void): () => void {
  // Reads can overlap when changes come quickly; each one gets its own check, so a slow older
  // answer cannot replace a newer one.
  const ask = latestOnly();
  const read = async () => {
    const isLatest = ask();
    try {
      const sessions = await acpListArchivedSessions();
      if (isLatest()) onList(sessions);
    } catch (error) {
      console.error('Failed to fetch archived sessions:', error);
      // An outdated failure is still logged, but the user hears nothing of it.
      if (!isLatest()) return;
      toast.error('读取归档会话失败');
      // Null means that reading ended without a list: the caller stops showing progress and keeps
      // the sessions it had.
      onList(null);
    }
  };
  // Listening starts before the first read, so a change during that read triggers another.
  const stop = listenAppEvent(appEvents.SESSIONS_CHANGED, (change) => {
    if (change === 'archive') void read();
  });
  void read();
  return () => {
    // One more request outdates a read still under way, so `onList` is not called after the
    // cleanup.
    ask();
    stop();
  };
}

interface ArchiveSectionProps {
  recent: readonly SessionListItem[];
  onOpen: (sessionId: string) => void;
}

export function ArchiveSection({ recent, onOpen }: ArchiveSectionProps) {
  const state = useSidebarState();
  const [isOpen, setOpen] = useState(false);
  const [isReading, setReading] = useState(false);
  const [fetched, setFetched] = useState<readonly SessionListItem[]>([]);
  useEffect(() => {
    // Closing leaves `fetched` as it is, so reopening shows the former sessions while the new read
    // runs.
    if (!isOpen) return;
    return followArchive((sessions) => {
      setReading(false);
      if (sessions) setFetched(sessions);
    });
  }, [isOpen]);
  const forget = useCallback(
    (sessionId: string) => setFetched((list) => list.filter(({ id }) => id !== sessionId)),
    [],
  );
  // Active while the section is closed too, because `fetched` outlives closing and would otherwise
  // keep deleted sessions.
  useEffect(
    () => listenAppEvent(appEvents.SESSION_DELETED, ({ sessionId }) => forget(sessionId)),
    [forget],
  );
  const restore = async (sessionId: string) => {
    if (await restoreSession(sessionId)) forget(sessionId);
  };

  // The recent ones are kept up to date also while the archive is closed.
  const older = fetched.filter(({ id }) => !recent.some((session) => session.id === id));
  // With a and b in `recent` and b and c fetched, the merged order is a, b, c, and b is the recent
  // copy. The filter covers both parts because `recent` may hold sessions that are not archived.
  const sessions = [...recent, ...older].filter((session) => isArchived(session, state));
  const Chevron = isOpen ? ChevronDown : ChevronRight;
  return (
    <section className="mt-1.5">
      <button
        type="button"
        aria-expanded={isOpen}
        className="flex h-[30px] w-full items-center gap-2 rounded-md px-3 text-left hover:bg-row-hover"
        onClick={() => {
          // Set together with opening, so the first open render says that the archive is being
          // read, not that it is empty.
          setReading(!isOpen);
          setOpen(!isOpen);
        }}
      >
        <Archive className="size-4 text-text-secondary" strokeWidth={1.75} aria-hidden />
        <span className="flex-1">归档{sessions.length > 0 && ` (${sessions.length})`}</span>
        <span className="grid w-4 place-items-center text-text-tertiary">
          <Chevron className="size-3.5" aria-hidden />
        </span>
      </button>
      {isOpen && (
        <>
          <ul>
            {sessions.map(({ id, name }) => (
              <li
                key={id}
                className="relative flex h-[30px] items-center gap-2 rounded-md pr-3 pl-9 hover:bg-row-hover"
              >
                <button
                  type="button"
                  title={name}
                  className="min-w-0 flex-1 truncate rounded-sm text-left text-text-secondary"
                  onClick={() => onOpen(id)}
                >
                  {name || '未命名任务'}
                </button>
                <button
                  type="button"
                  aria-label={`恢复 ${name || '未命名任务'}`}
                  className="h-6 rounded-sm text-xs text-text-secondary hover:text-text-primary"
                  onClick={() => void restore(id)}
                >
                  恢复
                </button>
              </li>
            ))}
          </ul>
          {(isReading || sessions.length === 0) && (
            <output className="block py-1 pl-9 text-xs text-text-tertiary">
              {isReading ? '正在读取归档…' : '暂无归档会话'}
            </output>
          )}
        </>
      )}
    </section>
  );
}
