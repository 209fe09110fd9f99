import { useEffect, useRef } from 'react';
import { type Location, useLocation, useNavigate, useSearchParams } from 'react-router';
import type { ViewState } from '../../agent/views.ts';
import { setCurrentApp } from '../../composer/home/currentApp.ts';
import type { LiveVoiceController } from '../liveVoice.ts';
import { useSetView } from '../navigation/useSetView.ts';
import { homeDrafts, matrixDrafts } from './drafts.ts';
import { screens } from './screens.tsx';
import { finishWindowRecipe } from './windowRecipe.ts';

/** The router counts the entries it made; the first one is 0. */
function isFirstEntry(): boolean {
  const state: unknown = history.state;
  return !(typeof state === 'object' && state !== null && 'idx' in state && Number(state.idx) > 0);
}

function viewStateOf({ state }: Location): ViewState {
  return typeof state === 'object' && state !== null ? state : {};
}

export function HomeRoute({ liveVoice }: { liveVoice: LiveVoiceController }) {
  const setView = useSetView();
  // Signing in leads here, past the recipe that the window was opened for.
  useEffect(finishWindowRecipe, []);
  return (
    <screens.NewTaskHome
      setView={setView}
      draftRef={homeDrafts.text}
      selectionDraftRef={homeDrafts.selections}
      liveVoice={liveVoice}
    />
  );
}

export function MatrixRoute({ liveVoice }: { liveVoice: LiveVoiceController }) {
  const setView = useSetView();
  useEffect(() => setCurrentApp(null), []);
  return (
    <screens.MatrixHome
      setView={setView}
      draftRef={matrixDrafts.text}
      selectionDraftRef={matrixDrafts.selections}
      liveVoice={liveVoice}
    />
  );
}

export function ConfigureProvidersRoute() {
  const navigate = useNavigate();
  const close = () =>
    isFirstEntry()
      ? navigate('/settings', { replace: true, state: { section: 'models' } })
      : navigate(-1);
  return (
    <div className="h-full overflow-y-auto bg-background-primary">
      <screens.ProviderSettings onClose={() => void close()} isOnboarding={false} />
    </div>
  );
}

export function SettingsRoute() {
  const navigate = useNavigate();
  const setView = useSetView();
  const [query] = useSearchParams();
  const options = viewStateOf(useLocation());
  const section = query.get('section');
  return (
    <screens.SettingsView
      setView={setView}
      viewOptions={section ? { ...options, section } : options}
      onClose={() => void (isFirstEntry() ? navigate('/') : navigate(-1))}
    />
  );
}

export function ExtensionsRoute() {
  return <screens.ExtensionsView viewOptions={viewStateOf(useLocation())} />;
}

const parentViews = new Set(['pair', 'settings', 'sessions', 'schedules', 'recipes', 'skills']);

export function PermissionRoute() {
  const navigate = useNavigate();
  const { parentView, parentViewOptions } = viewStateOf(useLocation());
  const close = () => {
    if (typeof parentView !== 'string' || !parentViews.has(parentView)) return navigate('/');
    return navigate(
      `/${parentView}`,
      parentView === 'settings' ? { state: parentViewOptions } : undefined,
    );
  };
  return <screens.PermissionSettingsView onClose={() => void close()} />;
}

/** Ends a spoken conversation when the user leaves the screens that show it, or loses them. */
export function useLiveVoiceOnlyInChats(liveVoice: LiveVoiceController, areLost: boolean): void {
  const { pathname } = useLocation();
  const latest = useRef(liveVoice);
  useEffect(() => {
    latest.current = liveVoice;
  });
  useEffect(() => {
    const isChat = !areLost && (pathname === '/' || pathname === '/pair');
    if (!isChat && latest.current.activeSessionId) void latest.current.stop();
  }, [pathname, areLost, liveVoice.activeSessionId]);
}
