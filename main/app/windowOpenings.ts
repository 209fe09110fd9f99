/**
 * Windows on their way. Their user waits for them, or for a question that stands in their place, so
 * that the program goes on meanwhile even when no window is open.
 */
import { app, BrowserWindow } from 'electron';

let count = 0;

export const isWindowOpening = (): boolean => count > 0;

/** Does what will open a window; ends when that stands or nobody waits for it any more. */
export async function whileOpening<Result>(open: () => Promise<Result>): Promise<Result> {
  count += 1;
  try {
    return await open();
  } finally {
    count -= 1;
    // The platform may have told it before, when it did not count yet.
    if (count === 0 && BrowserWindow.getAllWindows().length === 0) app.emit('window-all-closed');
  }
}
