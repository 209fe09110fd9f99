import type { UsageLogEntry } from '../../../shared/account.ts';
import { appEvents, listenAppEvent } from '../../agent/appEvents.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { latestOnly } from '../../lib/latestOnly.ts';
import { reconcilePoints } from './usageReceipts.ts';

const IDS_PER_LOOKUP = 50;
/** A request may be booked a little after its answer. */
const RETRY_DELAYS_MS = [1_000, 3_000, 8_000];

/** Null: it cannot be settled. Undefined: not known yet. */
export type SettledPoints = number | null | undefined;

/** What all views of the window have asked for in this moment, by request id. */
const pendingLookups = new Map<string, PromiseWithResolvers<UsageLogEntry[]>>();

async function flushLookups(): Promise<void> {
  const lookups = [...pendingLookups];
  pendingLookups.clear();
  while (lookups.length > 0) {
    const group = lookups.splice(0, IDS_PER_LOOKUP);
    const ids = group.map(([id]) => id);
    const records = await desktopBridge.orvaneGetUsageLogs(0, 0, ids).catch(() => null);
    for (const [id, { resolve }] of group) {
      resolve(records?.filter(({ requestId }) => requestId === id) ?? []);
    }
  }
}

/** Never fails: what cannot be read counts as not booked. */
function fetchUsageLogsBatched(id: string): Promise<UsageLogEntry[]> {
  if (pendingLookups.size === 0) queueMicrotask(() => void flushLookups());
  const lookup = pendingLookups.get(id) ?? Promise.withResolvers<UsageLogEntry[]>();
  pendingLookups.set(id, lookup);
  return lookup.promise;
}

/** The pauses that have begun in this moment, by their length. */
const newPauses = new Map<number, Promise<void>>();

/** Views that pause together go on together. With a timer each, every one would ask by itself. */
function pauseTogether(delayMs: number): Promise<void> {
  if (newPauses.size === 0) setTimeout(() => newPauses.clear());
  const pause = newPauses.get(delayMs) ?? new Promise((resolve) => setTimeout(resolve, delayMs));
  newPauses.set(delayMs, pause);
  return pause;
}

/** Tells what these requests have cost, and again when that may have changed, until it is stopped. */
export function followPoints(
  ids: readonly string[],
  publish: (points: SettledPoints) => void,
): () => void {
  const ask = latestOnly();
  let isUnsettled = false;

  async function lookUp(attempt: number): Promise<void> {
    const isLatest = ask();
    const records = await Promise.all(ids.map(fetchUsageLogsBatched));
    if (!isLatest()) return;
    const points = reconcilePoints(ids, records.flat());
    const delay = RETRY_DELAYS_MS[attempt];
    isUnsettled = points === null;
    if (!isUnsettled || !delay) return publish(points);
    await pauseTogether(delay);
    if (isLatest()) await lookUp(attempt + 1);
  }

  function startAnew(): void {
    publish(undefined);
    void lookUp(0);
  }

  const whenOnline = () => isUnsettled && startAnew();
  const stopListening = listenAppEvent(appEvents.BILLING_CHANGED, startAnew);
  window.addEventListener('online', whenOnline);
  void lookUp(0);
  return () => {
    ask();
    stopListening();
    window.removeEventListener('online', whenOnline);
  };
}
