/*
 * Turns router state into the props that screens take, so that they get callbacks and options
 * instead of reading the address themselves. Closing a screen depends on where the user came from:
 * the provider and settings screens go back one entry if there is one, while the permission screen
 * goes to the parent named in its location state. Some hooks also act on being shown, ending the
 * window's recipe, the current app or a spoken conversation.
 */
import { useEffect } from 'react';
import { type Location, useLocation, useNavigate, useSearchParams } from 'react-router';
import type { ViewState } from '../../agent/views.ts';
import { setCurrentApp } from '../../composer/home/currentApp.ts';
import { stopLiveVoice } from '../../composer/liveVoice/liveVoice.ts';
import { useSetView } from '../navigation/useSetView.ts';
import { finishWindowRecipe } from './windowRecipe.ts';

/** The router counts the entries it made; the first one is 0. */
function isFirstEntry(): boolean {
  const state: unknown = history.state;
  // A missing or non-numeric `idx` counts as the first entry, because NaN > 0 is false; closing
  // then uses a fixed address instead of going back.
  return !(typeof state === 'object' && state !== null && 'idx' in state && Number(state.idx) > 0);
}

/**
 * State that is null or no object becomes an empty object, so callers can destructure it; the
 * fields themselves stay unchecked.
 */
function viewStateOf({ state }: Location): ViewState {
  return typeof state === 'object' && state !== null ? state : {};
}

export function useHomeProps() {
  // Signing in leads here, past the recipe that the window was opened for.
  useEffect(finishWindowRecipe, []);
  return { setView: useSetView() };
}

export function useMatrixProps() {
  useEffect(() => setCurrentApp(null), []);
  return { setView: useSetView() };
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
  // A section in the address wins over one in the location state; an empty one counts as absent.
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

/**
 * The parent's name comes from unchecked state, so only these names may become an address.
 */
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
export function useLiveVoiceOnlyInChats(talkingIn: string | null, areLost: boolean): void {
  const { pathname } = useLocation();
  useEffect(() => {
    const isChat = !areLost && (pathname === '/' || pathname === '/pair');
    if (!isChat && talkingIn) void stopLiveVoice();
  }, [pathname, areLost, talkingIn]);
}
