import { desktopBridge } from '../../agent/bridge.ts';
import { latestOnly } from '../../lib/latestOnly.ts';
import { createStore } from '../../lib/store.ts';

interface BillingSummary {
  entitlements: { planName?: string; active: boolean };
}

const planDisplayName = ({ entitlements }: BillingSummary): string =>
  entitlements.planName || (entitlements.active ? '会员版' : '体验版');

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
