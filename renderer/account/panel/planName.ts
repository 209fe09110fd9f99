/*
 * Reads the name of an account's plan and stores it together with the username it was read for, so
 * that readers can tell whose it is. An answer that a newer call has overtaken is dropped; an
 * answered error keeps the former name, while a thrown one clears it.
 */
import { type BillingSummary, planDisplayName } from '../../../shared/commerce.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { latestOnly } from '../../lib/latestOnly.ts';
import { createStore } from '../../lib/store.ts';

/** The plan that was read last, and whose it is. */
export const planName = createStore<{ username: string; name: string } | null>(null);

const ask = latestOnly();

export async function loadPlanName(username: string): Promise<void> {
  const isLatest = ask();
  try {
    const { result, error } = await desktopBridge.orvaneCommerce(username, 'summary', {});
    if (error || !isLatest()) return;
    planName.set({ username, name: planDisplayName(result as BillingSummary) });
  } catch {
    if (isLatest()) planName.set(null);
  }
}
