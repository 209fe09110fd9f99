import { Suspense, useEffect, useState } from 'react';
import { Outlet, useLocation, useSearchParams } from 'react-router';
import { followAccount } from '../../account/panel/accountState.ts';
import { isMatrixSession } from '../../channels/matrix/matrixSessions.ts';
import { useCurrentApp } from '../../composer/home/currentApp.ts';
import { isSorvelSession } from '../../channels/sorvel/sorvelSessions.ts';
import { activeSessions } from '../navigation/activeSessions.ts';
import { useChatContext } from '../navigation/ChatContext.tsx';
import { classes } from '../classes.ts';
import type { SessionFilter } from '../navigation/navigation.ts';
import { useStore } from '../../lib/store.ts';
import { HeaderStrip } from './HeaderStrip.tsx';
import { screens } from './screens.tsx';
import { Sidebar } from './Sidebar.tsx';

interface AppLayoutProps {
  /** The chat that somebody talks in. */
  talkingIn: string | null;
}

/** What the route asks of the frame around it. */
function useFrame() {
  const { pathname } = useLocation();
  const [query] = useSearchParams();
  const currentApp = useCurrentApp();
  const isPair = pathname === '/pair';
  const sessionId = (isPair && query.get('resumeSessionId')) || '';
  return {
    isPair,
    isSettings: pathname === '/settings' || pathname === '/configure-providers',
    hasDock: pathname === '/matrix' || isMatrixSession(sessionId),
    isSorvel: (pathname === '/' && currentApp?.id === 'sorvel') || isSorvelSession(sessionId),
  };
}

/**
 * The frame of a chat window: header, sidebar, the routed screen and the chats. The chats keep
 * their place in the tree on every route, or each would be built anew and lose what it shows.
 */
export function AppLayoutContent({ talkingIn }: AppLayoutProps) {
  const chatContext = useChatContext();
  if (!chatContext) throw new Error('AppLayoutContent must be used within ChatProvider');
  const sessions = useStore(activeSessions);
  const [filter, setFilter] = useState<SessionFilter>('all');
  const { isPair, isSettings, hasDock, isSorvel } = useFrame();
  // This does not end with the sidebar: chats out of sight go on while the settings take its place.
  useEffect(followAccount, []);
  return (
    <div
      className={classes(
        'relative flex h-full min-h-0 bg-background-secondary',
        isSorvel && 'orvane-sorvel',
      )}
    >
      {!isSettings && (
        <>
          <HeaderStrip filter={filter} setFilter={setFilter} />
          <Sidebar>
            <Suspense>
              <screens.NavigationPanel
                filter={filter}
                clearFilter={() => setFilter('all')}
                activeLiveVoiceSessionId={talkingIn}
              />
            </Suspense>
          </Sidebar>
        </>
      )}
      <main
        className={classes(
          'relative min-h-0 min-w-0 flex-1',
          !isSettings && 'bg-background-primary',
        )}
      >
        <div className="h-full overflow-y-auto" hidden={isPair}>
          <Suspense>
            <Outlet />
          </Suspense>
        </div>
        <div className="h-full" hidden={!isPair}>
          <Suspense>
            <screens.PairSessionsHost setChat={chatContext.setChat} activeSessions={sessions} />
          </Suspense>
        </div>
      </main>
      {!isSettings && hasDock && (
        <Suspense>
          <screens.MatrixDock />
        </Suspense>
      )}
    </div>
  );
}
