import { type ReactNode, useEffect } from 'react';
import { refreshCurrentModelAndProvider } from './modelAndProvider.ts';

/** Reads the default model, and again when the user comes back: any window can change it. */
export function ModelAndProviderProvider({ children }: { children: ReactNode }) {
  useEffect(() => {
    const refresh = () => void refreshCurrentModelAndProvider();
    window.addEventListener('focus', refresh);
    refresh();
    return () => window.removeEventListener('focus', refresh);
  }, []);
  return children;
}
