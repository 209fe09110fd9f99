import { appEvents, sendAppEvent } from '../agent/appEvents.ts';
import { announceChange, followOtherWindows } from '../shell/config/otherWindows.ts';

/** Tells every window that the balance, or the account that pays, is not what it was. */
export function announceBillingChange(): void {
  sendAppEvent(appEvents.BILLING_CHANGED);
  announceChange('billing');
}

/** Makes another window's change an event in this one. The returned function ends that. */
export const followBillingChanges = (): (() => void) =>
  followOtherWindows('billing', async () => sendAppEvent(appEvents.BILLING_CHANGED));
