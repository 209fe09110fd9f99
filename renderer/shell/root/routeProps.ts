import { useEffect, useRef } from 'react';
import { type Location, useLocation, useNavigate, useSearchParams } from 'react-router';
import type { SetView, ViewState } from '../../agent/views.ts';
import { setCurrentApp } from '../../composer/home/currentApp.ts';
import type { Draft } from '../../composer/input/drafts.ts';
import type { Selections } from '../../composer/sending/keptSelections.ts';
import type { LiveVoiceController } from '../liveVoice.ts';
import { useSetView } from '../navigation/useSetView.ts';
import { homeDrafts, matrixDrafts } from './drafts.ts';
import { finishWindowRecipe } from './windowRecipe.ts';

/** What the window has for every screen. */
export interface WindowProps {
  liveVoice: LiveVoiceController;
}

interface NewTaskHomeProps extends WindowProps {
  setView: SetView;
  /** The text typed so far and what was chosen with it; they outlive the screen. */
  draftRef: Draft;
  selectionDraftRef: Selections;
}

/** The router counts the entries it made; the first one is 0. */
function isFirstEntry(): boolean {
  const state: unknown = history.state;
  return !(typeof state === 'object' && state !== null && 'idx' in state && Number(state.idx) > 0);
}

function viewStateOf({ state }: Location): ViewState {
  return typeof state === 'object' && state !== null ? state : {};
}

export function useHomeProps({ liveVoice }: WindowProps): NewTaskHomeProps {
  const setView = useSetView();
  // Signing in leads here, past the recipe that the window was opened for.
  useEffect(finishWindowRecipe, []);
  const { text, selections } = homeDrafts;
  return { setView, draftRef: text, selectionDraftRef: selections, liveVoice };
}

export function useMatrixProps({ liveVoice }: WindowProps): NewTaskHomeProps {
  const setView = useSetView();
  useEffect(() => setCurrentApp(null), []);
  const { text, selections } = matrixDrafts;
  return { setView, draftRef: text, selectionDraftRef: selections, liveVoice };
}

export function useProviderProps() {
  const navigate = useNavigate();
  const close = () =>
    isFirstEntry()
      ? navigate('/settings', { replace: true, state: { section: 'models' } })
      : navigate(-1);
  return { onClose: () => void close(), isOnboarding: false };
}

export function useSettingsProps() {
  const navigate = useNavigate();
  const setView = useSetView();
  const [query] = useSearchParams();
  const options = viewStateOf(useLocation());
  const section = query.get('section');
  return {
    setView,
    viewOptions: section ? { ...options, section } : options,
    onClose: () => void (isFirstEntry() ? navigate('/') : navigate(-1)),
  };
}

export function useExtensionsProps() {
  return { viewOptions: viewStateOf(useLocation()) };
}

const parentViews = new Set(['pair', 'settings', 'sessions', 'schedules', 'recipes', 'skills']);

export function usePermissionProps() {
  const navigate = useNavigate();
  const { parentView, parentViewOptions } = viewStateOf(useLocation());
  const close = () => {
    if (typeof parentView !== 'string' || !parentViews.has(parentView)) return navigate('/');
    return navigate(
      `/${parentView}`,
      parentView === 'settings' ? { state: parentViewOptions } : undefined,
    );
  };
  return { onClose: () => void close() };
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
