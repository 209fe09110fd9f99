import { type ReactNode, useEffect } from 'react';
import { announceChange, followOtherWindows } from '../shell/config/otherWindows.ts';
import { defaultModel, refreshCurrentModelAndProvider } from './modelAndProvider.ts';

/** Only a real change is told, or two windows would answer each other for ever. */
function announceDefaultModel(): () => void {
  let told = defaultModel.get();
  return defaultModel.subscribe(() => {
    const now = defaultModel.get();
    if (now.model !== told.model || now.provider !== told.provider) announceChange('defaultModel');
    told = now;
  });
}

/** Keeps the default model of the window the one that its next chat will get. */
export function ModelAndProviderProvider({ children }: { children: ReactNode }) {
  useEffect(announceDefaultModel, []);
  useEffect(() => followOtherWindows('defaultModel', refreshCurrentModelAndProvider), []);
  useEffect(() => {
    const refresh = () => void refreshCurrentModelAndProvider();
    // A window that is closed amid its change tells nobody.
    window.addEventListener('focus', refresh);
    refresh();
    return () => window.removeEventListener('focus', refresh);
  }, []);
  return children;
}
