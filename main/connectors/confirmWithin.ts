import { showRendererMessageBox } from '../bridge/messageBoxes.ts';
import { accountSignal } from '../cloud/accountSwitch.ts';

const CONFIRMATION_MS = 90_000;
const AGREED = 1;

export interface Consent {
  /** `warning` for what reaches many people or cannot be taken back. */
  type?: 'question' | 'warning';
  title: string;
  message: string;
  /** All that the user decides about, never a part of it: the box scrolls. */
  detail: string;
  /** The button that agrees; the other one is "取消". */
  agree: string;
}

/**
 * Asks for the user's word before something is sent, paid or changed. A box that nobody has answered
 * in time goes away, as does that of an agent that `gaveUp` or of an account that has signed out:
 * all of this means no.
 */
export async function confirmWithin(
  { type = 'question', title, message, detail, agree }: Consent,
  gaveUp: AbortSignal = new AbortController().signal,
  limitMs = CONFIRMATION_MS,
): Promise<boolean> {
  const over = AbortSignal.any([gaveUp, accountSignal(), AbortSignal.timeout(limitMs)]);
  const { response } = await showRendererMessageBox({
    type,
    title,
    message,
    detail,
    buttons: ['取消', agree],
    defaultId: 0,
    cancelId: 0,
    signal: over,
  });
  // Not every system takes its own box away: a late answer still means no.
  return response === AGREED && !over.aborted;
}
