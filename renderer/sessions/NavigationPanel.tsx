import { useCallback, useEffect, useEffectEvent, useRef } from 'react';
import { useLocation, useNavigate } from 'react-router';
import { SidebarAccountPanel } from '../account/panel/SidebarAccountPanel.tsx';
import { acpListOpenSessions } from '../agent/session/sessions.ts';
import { pairSessionPath } from '../agent/views.ts';
import { maxSharedSessions, syncHistoryToPhone } from '../phone/historySync.ts';
import { usePhoneTaskClaimer } from '../phone/sharing/usePhoneTaskClaimer.ts';
import { navigationItems, type SessionFilter } from '../shell/navigation/navigation.ts';
import { useNavigationContext } from '../shell/navigation/NavigationContext.tsx';
import { NavigationItemButton } from '../shell/navigation/NavigationItemButton.tsx';
import { fetchRecentSessions, recentSessions, showRecentSession } from './recentSessions.ts';
import { SessionGroups } from './SessionGroups.tsx';
import { showSessionStatus } from './sessionStatuses.ts';
import { buildSidebarGroups } from './sidebarGroups.ts';
import { readSidebarState } from './sidebarState.ts';

interface NavigationPanelProps {
  filter: SessionFilter;
  clearFilter: () => void;
  activeLiveVoiceSessionId: string | null;
}

async function syncToPhone(): Promise<void> {
  const { sessions: shown } = recentSessions.get();
  const sessions = await acpListOpenSessions(maxSharedSessions).catch(() => shown);
  await syncHistoryToPhone(buildSidebarGroups(sessions, readSidebarState()));
}

function isTyping(): boolean {
  return document.activeElement?.matches('input, textarea, [contenteditable]') ?? false;
}

/** The left column: the ways to the screens, the sessions, and who is signed in. */
export function NavigationPanel({
  filter,
  clearFilter,
  activeLiveVoiceSessionId,
}: NavigationPanelProps) {
  const { isNavExpanded, hasMovedByItself } = useNavigationContext();
  const { pathname, search } = useLocation();
  const navigate = useNavigate();
  const panel = useRef<HTMLDivElement>(null);
  usePhoneTaskClaimer();
  const activeSessionId = new URLSearchParams(search).get('resumeSessionId');

  useEffect(() => {
    showRecentSession(activeSessionId);
    showSessionStatus(activeSessionId);
  }, [activeSessionId]);
  const takeFocus = useEffectEvent(() => {
    // Whoever writes goes on writing.
    if (!isTyping() && !hasMovedByItself) panel.current?.focus({ preventScroll: true });
  });
  useEffect(() => {
    if (!isNavExpanded) return;
    void fetchRecentSessions(true);
    const frame = requestAnimationFrame(() => takeFocus());
    return () => cancelAnimationFrame(frame);
  }, [isNavExpanded]);

  const open = (path: string) => {
    // The market offers to use an app in the chat the user comes from.
    const sourceSession = path === '/apps' && pathname === '/pair' && activeSessionId;
    void navigate(path, sourceSession ? { state: { sourceSession } } : {});
  };
  const openSession = useCallback(
    (sessionId: string) => void navigate(pairSessionPath(sessionId)),
    [navigate],
  );
  const isCurrent = (path: string) =>
    path === pathname || (path === '/schedules' && pathname === '/recipes');

  return (
    <div
      ref={panel}
      tabIndex={-1}
      className="group/sidebar flex min-h-0 flex-1 flex-col text-sm focus-visible:shadow-none focus-visible:outline-none"
    >
      <nav className="px-2 pb-2">
        {navigationItems.map((item) => (
          <NavigationItemButton
            key={item.id}
            item={item}
            active={isCurrent(item.path)}
            onClick={() => open(item.path)}
          />
        ))}
      </nav>
      <SessionGroups
        filter={filter}
        clearFilter={clearFilter}
        activeSessionId={activeSessionId}
        liveVoiceSessionId={activeLiveVoiceSessionId}
        onOpenSession={openSession}
        onOpenHistory={() => open('/sessions')}
        onNewSession={(start) => void navigate('/', { state: start })}
      />
      <SidebarAccountPanel
        onSettings={(section) => open(section ? `/settings?section=${section}` : '/settings')}
        onSyncToPhone={() => void syncToPhone()}
      />
    </div>
  );
}
