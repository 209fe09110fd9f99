import { createStore, useStore } from '../../lib/store.ts';
import type { AppEntry } from '../skills/appInstructions.ts';

/** Stands where the app would be connected. */
export const SORVEL_MISSING = 'Sorvel 应用还不能使用：它的连接器还没有做好。';

const currentApp = createStore<AppEntry | null>(null);

/** Shows an app on the home screen, or with null the plain one. */
export const setCurrentApp = currentApp.set;

export const useCurrentApp = (): AppEntry | null => useStore(currentApp);
