import { desktopBridge } from '../../agent/bridge.ts';
import { useLoaded } from '../../lib/useLoaded.ts';
import { readEmployeeSessionMap, speakerNameOfSession } from '../../team/employeeSessions.ts';

const EMPLOYEE_TITLE_END = ' · 本机会话';

async function loadSpeaker(sessionId: string): Promise<string | undefined> {
  const profile = await desktopBridge.orvaneGetProfile();
  if (!profile) return undefined;
  return readEmployeeSessionMap(profile.storageId || profile.username).get(sessionId)?.speakerName;
}

/** Never ends, so that an ordinary chat is not drawn again for nothing. */
const loadNothing = () => new Promise<undefined>(() => {});

/** The digital employee who speaks in a chat. Its recipe's title tells that there may be one. */
export function useSpeaker(sessionId: string, recipeTitle = ''): string | undefined {
  const known = speakerNameOfSession(sessionId);
  const mayBeStored = !known && recipeTitle.endsWith(EMPLOYEE_TITLE_END);
  const loaded = useLoaded(sessionId, mayBeStored ? loadSpeaker : loadNothing).value;
  return known ?? loaded;
}
