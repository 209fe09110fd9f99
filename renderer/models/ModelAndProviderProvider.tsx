import { type ReactNode, useEffect } from 'react';
import { refreshCurrentModelAndProvider } from './modelAndProvider.ts';

/** Reads the default model once for the window. */
export function ModelAndProviderProvider({ children }: { children: ReactNode }) {
  useEffect(() => void refreshCurrentModelAndProvider(), []);
  return children;
}
