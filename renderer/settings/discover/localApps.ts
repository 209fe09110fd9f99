/** The apps that the agent has built on this machine. */
import { useEffect, useEffectEvent } from 'react';
import { appEvents, listenAppEvent } from '../../agent/appEvents.ts';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import { type AppRecord, listApps } from '../../agent/extensions/apps.ts';
import { createListHook } from '../../lib/createListHook.ts';

/** The extension by which the agent builds apps. */
const APPS = 'apps';

const listLocalApps = async (sessionId?: string): Promise<AppRecord[]> =>
  (await listApps(sessionId)).filter(({ mcpServers }) => mcpServers?.includes(APPS));

/** A session may know an app in a later state; it is no failure when it cannot be asked. */
async function loadLocalApps(sessionId: string): Promise<readonly AppRecord[]> {
  const apps = await listLocalApps();
  if (!sessionId) return apps;
  try {
    const byAddress = new Map(
      [...apps, ...(await listLocalApps(sessionId))].map((app) => [app.uri, app]),
    );
    return [...byAddress.values()];
  } catch (error) {
    console.warn('Failed to load the apps of the session:', error);
    if (apps.length === 0) throw error;
    return apps;
  }
}

/** The former chat app needs what the agent no longer offers. */
export function isRetiredChatApp(app: AppRecord): boolean {
  const { mcpServers, uri, name, description, width, height, resizable } = app;
  return (
    mcpServers?.includes(APPS) === true &&
    [uri, name, description].join() === 'ui://apps/chat,chat,Simple Chat UI' &&
    width === 400 &&
    height === 500 &&
    resizable === true
  );
}

const useList = createListHook(loadLocalApps, (error) => {
  console.warn('Failed to load apps:', error);
  return getErrorMessage(error, 'Failed to load apps');
});

/** `sessionId` is the chat that the window works on; empty for none. */
export function useLocalApps(sessionId: string) {
  const list = useList(sessionId);
  const reload = useEffectEvent(() => void list.reload());
  useEffect(
    () =>
      listenAppEvent(appEvents.PLATFORM_EVENT, (event) => {
        if (event['extension'] === APPS) reload();
      }),
    [],
  );
  return list;
}
