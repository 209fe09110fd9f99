/*
 * Copies a text and shows by a toast whether that worked, so callers handle no error.
 */
import { showErrorToast, showSuccessToast } from '../shell/toasts/toasts.ts';

export async function copyText(text: string, copied: string, failed: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(text);
    showSuccessToast({ msg: copied });
  } catch {
    showErrorToast({ msg: failed });
  }
}
