import type { RecentModel } from '../../../shared/settings.ts';
import { desktopBridge } from '../../agent/bridge.ts';

export const maxRecentModels = 5;

/** Puts the pair first, the others behind it without a repeat. */
export function pushRecentModel(
  list: readonly RecentModel[],
  provider: string,
  model: string,
): RecentModel[] {
  const others = list.filter((entry) => entry.provider !== provider || entry.model !== model);
  return [{ provider, model }, ...others].slice(0, maxRecentModels);
}

export async function readRecentModels(): Promise<RecentModel[]> {
  return (await desktopBridge.getSetting('recentModels')) ?? [];
}

/** Remembers the model that was in use before a change; answers the new list. */
export async function recordRecentModel(provider: string, model: string): Promise<RecentModel[]> {
  const list = pushRecentModel(await readRecentModels(), provider, model);
  await desktopBridge.setSetting('recentModels', list);
  return list;
}
