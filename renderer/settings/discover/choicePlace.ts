import { useLocation, useNavigate } from 'react-router';
import { anyMap } from '../../agent/records/zod.ts';
import { pairSessionPath } from '../../agent/views.ts';
import { setCurrentApp } from '../../composer/home/currentApp.ts';
import type { AppEntry } from '../../composer/skills/appInstructions.ts';

/** Where the user goes on with what was chosen. */
export interface ChoicePlace {
  /** The chat from which the user came to choose; null for the next new task. */
  readonly sourceSession: string | null;
  /** Shows that chat or, without one, the plain home screen. */
  readonly returnToChat: () => void;
  /** Shows an app on the home screen. */
  readonly openApp: (app: AppEntry) => void;
}

export function useChoicePlace(): ChoicePlace {
  const navigate = useNavigate();
  const state = anyMap.safeParse(useLocation().state).data;
  const source = state?.['sourceSession'];
  const sourceSession = typeof source === 'string' && source ? source : null;
  const showHome = (app: AppEntry | null) => {
    setCurrentApp(app);
    void navigate('/');
  };
  return {
    sourceSession,
    returnToChat: () =>
      sourceSession ? void navigate(pairSessionPath(sourceSession)) : showHome(null),
    openApp: showHome,
  };
}
