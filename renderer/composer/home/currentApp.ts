import { createStore, useStore } from '../../lib/store.ts';
import type { AppEntry } from '../skills/appInstructions.ts';

const currentApp = createStore<AppEntry | null>(null);

/** Shows an app on the home screen, or with null the plain one. */
export const setCurrentApp = currentApp.set;

export const useCurrentApp = (): AppEntry | null => useStore(currentApp);
