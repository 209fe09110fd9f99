import { storeIfRoom } from '../lib/localTexts.ts';
import { desktopBridge } from '../agent/bridge.ts';

const OPT_IN_KEY = 'orvane.usageCounts';
const ERROR_PAUSE_MS = 60_000;

let userName = '';
let lastErrorAt = 0;

/** "yes", "no" or nothing; only "yes" counts as consent. */
export function readUsageCountsOptIn(): string | null {
  try {
    return localStorage.getItem(OPT_IN_KEY);
  } catch {
    return null;
  }
}

export function setUsageCountsOptIn(optIn: boolean): void {
  try {
    storeIfRoom(OPT_IN_KEY, optIn ? 'yes' : 'no');
    if (!optIn) userName = '';
  } catch {
    // Storage that refuses leaves the choice as it was.
  }
}

const hasConsent = () => readUsageCountsOptIn() === 'yes';

async function sendUsageEvent(event: string): Promise<void> {
  const name = userName || (await desktopBridge.orvaneGetProfile())?.username;
  if (!name || !hasConsent()) return;
  userName = name;
  await desktopBridge.orvaneProfile(name, 'usage-count', { event });
}

/** Counts one event for the signed-in account, if the user agreed. Never fails, never waits. */
export function recordUsageEvent(event: string, forUser?: string): void {
  if (!hasConsent()) return;
  if (forUser) userName = forUser;
  if (event === 'error') {
    const now = Date.now();
    if (now - lastErrorAt < ERROR_PAUSE_MS) return;
    lastErrorAt = now;
  }
  sendUsageEvent(event).catch(() => undefined);
}
