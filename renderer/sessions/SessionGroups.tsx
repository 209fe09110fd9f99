import { ChevronDown, ChevronRight, Plus, X } from 'lucide-react';
import { type ReactNode, useCallback, useMemo, useRef, useState } from 'react';
import type { SessionListItem } from '../agent/session/sessions.ts';
import { noProjectGroupId, useSidebarState } from './sidebarState.ts';
import { PhoneConversationsSection } from '../phone/conversations/PhoneConversationsSection.tsx';
import { moveByArrows } from '../shell/ui/arrowKeys.ts';
import { defineMessages, useIntl } from '../shell/i18n.ts';
import { type SessionFilter, sessionFilterLabels } from '../shell/navigation/navigation.ts';
import { useStore } from '../lib/store.ts';
import { Button } from '../shell/ui/Button.tsx';
import { IconButton } from '../shell/ui/IconButton.tsx';
import { ScrollArea } from '../shell/ui/ScrollArea.tsx';
import { ArchiveSection } from './ArchiveSection.tsx';
import { nameGroup } from './arrangement.ts';
import { GroupSection } from './GroupSection.tsx';
import { keepFocusInRows } from '../shell/ui/keepFocusInRows.ts';
import { maxRecentSessions, recentSessions } from './recentSessions.ts';
import { archiveSessions, askAndDeleteAll } from './sessionActions.ts';
import { sessionStatuses, statusOf } from './sessionStatuses.ts';
import { SidebarGroupDialog } from './SidebarGroupDialog.tsx';
import {
  buildSidebarGroups,
  filterSidebarGroups,
  newCustomGroupId,
  startingFolder,
} from './sidebarGroups.ts';
import { TaskRow } from './TaskRow.tsx';
import { UnseenSessions } from './UnseenSessions.tsx';

const messages = defineMessages({
  loading: { id: 'navigationPanel.loadingChats', defaultMessage: 'Loading chats…' },
  none: { id: 'navigationPanel.noChats', defaultMessage: 'No recent chats' },
});

/** Up and down go through these; the rest is reached by Tab. */
const ENTRIES = 'button:not([data-slot="icon-button"]), input[type="checkbox"]';

/** Where a new session begins, and the group it is filed in. */
interface NewSessionStart {
  workingDir: string;
  sidebarGroupId: string;
}

interface SessionGroupsProps {
  filter: SessionFilter;
  clearFilter: () => void;
  activeSessionId: string | null;
  liveVoiceSessionId: string | null;
  onOpenSession: (sessionId: string) => void;
  onOpenHistory: () => void;
  onNewSession: (start: NewSessionStart) => void;
}

function TextButton({ children, onClick }: { children: ReactNode; onClick: () => void }) {
  return (
    <button
      type="button"
      className="h-6 rounded-sm px-3 text-xs text-text-secondary hover:text-text-primary"
      onClick={onClick}
    >
      {children}
    </button>
  );
}

interface SelectionBarProps {
  selected: readonly SessionListItem[];
  onEnd: () => void;
}

function SelectionBar({ selected, onEnd }: SelectionBarProps) {
  const endIf = (done: boolean) => {
    if (done) onEnd();
  };
  const isEmpty = selected.length === 0;
  return (
    <div
      role="toolbar"
      aria-label="批量操作"
      className="sticky top-9 z-2 -mx-2 flex items-center gap-1 bg-background-secondary pr-4 pb-1 pl-5"
    >
      <span className="flex-1 truncate text-xs">已选 {selected.length} 项</span>
      <Button
        size="xs"
        variant="ghost"
        disabled={isEmpty}
        onClick={() => void archiveSessions(selected, '部分任务归档失败').then(endIf)}
      >
        归档
      </Button>
      <Button
        size="xs"
        variant="ghost"
        disabled={isEmpty}
        className="text-text-danger hover:text-text-danger"
        onClick={() => void askAndDeleteAll(selected.map(({ id }) => id)).then(endIf)}
      >
        删除
      </Button>
      <IconButton size="sm" label="退出批量操作" onClick={onEnd}>
        <X aria-hidden />
      </IconButton>
    </div>
  );
}

/** The recent sessions by group, and the archive below them. */
export function SessionGroups({
  filter,
  clearFilter,
  activeSessionId,
  liveVoiceSessionId,
  onOpenSession,
  onOpenHistory,
  onNewSession,
}: SessionGroupsProps) {
  const { formatMessage } = useIntl();
  const { sessions, isLoading } = useStore(recentSessions);
  const statuses = useStore(sessionStatuses);
  const state = useSidebarState();
  const allGroups = useMemo(() => buildSidebarGroups(sessions, state), [sessions, state]);
  const groups = filterSidebarGroups(allGroups, state, filter);
  const targets = useMemo(() => {
    const others = allGroups.filter(({ id }) => id !== noProjectGroupId);
    return [
      { id: noProjectGroupId, label: '无项目' },
      ...others.map(({ id, label }) => ({ id, label })),
    ];
  }, [allGroups]);

  const [isOpen, setOpen] = useState(true);
  const [selectedIds, setSelectedIds] = useState<ReadonlySet<string>>();
  const [edited, setEdited] = useState<{ id: string; name: string }>();
  const [newGroupId, setNewGroupId] = useState<string>();
  const [lastFilter, setLastFilter] = useState(filter);
  if (filter !== lastFilter) {
    setLastFilter(filter);
    setSelectedIds(undefined);
    if (filter !== 'all') setOpen(true);
  }
  const heading = useRef<HTMLButtonElement>(null);
  const endSelection = () => {
    setSelectedIds(undefined);
    // The button that had the focus goes.
    heading.current?.focus();
  };
  const selected = selectedIds && sessions.filter(({ id }) => selectedIds.has(id));

  const select = useCallback(
    (id: string) =>
      setSelectedIds((current) => {
        const ids = new Set(current);
        if (!ids.delete(id)) ids.add(id);
        return ids;
      }),
    [],
  );
  const saveGroup = (name: string) => {
    if (!edited) return;
    setEdited(undefined);
    if (edited.id) return nameGroup(edited.id, name);
    const id = newCustomGroupId();
    nameGroup(id, name);
    setNewGroupId(id);
    setOpen(true);
    if (filter !== 'all') clearFilter();
  };
  const showNewGroup = (section: HTMLElement | null) => {
    if (!section) return;
    section.scrollIntoView({ block: 'nearest' });
    setNewGroupId(undefined);
  };

  const Chevron = isOpen ? ChevronDown : ChevronRight;
  return (
    <ScrollArea className="min-h-0 flex-1 border-t">
      {filter === 'all' && !selectedIds && <PhoneConversationsSection />}
      {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- keys of its buttons */}
      <section
        ref={keepFocusInRows}
        aria-label="会话"
        // The card of a notice lies over the end of the list, which can be scrolled clear of it.
        className="px-2 pb-2 group-has-[[data-orvane-campaign]]/sidebar:pb-52 [&_:is(button,input)]:scroll-mt-18"
        onKeyDown={(event) => moveByArrows(event, ENTRIES)}
      >
        <header className="sticky top-0 z-2 -mx-2 flex h-9 items-center justify-between bg-background-secondary pr-4 pl-5">
          <button
            ref={heading}
            type="button"
            aria-expanded={isOpen}
            className="flex min-h-6 items-center gap-1 rounded-sm text-xs text-text-secondary hover:text-text-primary"
            onClick={() => setOpen(!isOpen)}
          >
            <Chevron className="size-3" aria-hidden />
            {filter === 'all' ? '分组' : sessionFilterLabels[filter]}
            {!isOpen && <UnseenSessions sessions={sessions} />}
          </button>
          <IconButton size="sm" label="新建分组" onClick={() => setEdited({ id: '', name: '' })}>
            <Plus aria-hidden />
          </IconButton>
        </header>
        {edited && (
          <SidebarGroupDialog
            name={edited.name}
            onSave={saveGroup}
            onClose={() => setEdited(undefined)}
          />
        )}
        {filter !== 'all' && <TextButton onClick={clearFilter}>清除筛选 ×</TextButton>}
        {isOpen && (
          <>
            {selected && <SelectionBar selected={selected} onEnd={endSelection} />}
            {groups.map((group) => (
              <GroupSection
                key={group.id}
                group={group}
                isWhole={filter === 'all'}
                ref={group.id === newGroupId ? showNewGroup : undefined}
                onEdit={({ id, label }) => setEdited({ id, name: label })}
                onNewSession={() =>
                  onNewSession({ workingDir: startingFolder(group), sidebarGroupId: group.id })
                }
                row={(session, indented) => (
                  <TaskRow
                    key={session.id}
                    session={session}
                    active={session.id === activeSessionId}
                    isLiveVoiceActive={session.id === liveVoiceSessionId}
                    status={statusOf(session, statuses)}
                    pinned={state.pinnedSessions.includes(session.id)}
                    indented={indented}
                    groups={targets}
                    selected={selectedIds?.has(session.id)}
                    onOpen={onOpenSession}
                    onSelect={select}
                  />
                )}
              />
            ))}
            {groups.length === 0 && (
              <output className="block px-3 py-1 text-xs text-text-tertiary">
                {isLoading
                  ? formatMessage(messages.loading)
                  : filter === 'all'
                    ? formatMessage(messages.none)
                    : '近期没有匹配的会话'}
              </output>
            )}
            <ArchiveSection recent={sessions} onOpen={onOpenSession} />
            {sessions.length >= maxRecentSessions && (
              <TextButton onClick={onOpenHistory}>查看全部记录</TextButton>
            )}
          </>
        )}
      </section>
    </ScrollArea>
  );
}
