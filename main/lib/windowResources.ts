import type { BrowserWindow } from 'electron';

function run(release: () => void): void {
  try {
    release();
  } catch (error) {
    // The rest must be freed all the same.
    console.error('Failed to free what a closed window owned:', error);
  }
}

const owned = new WeakMap<BrowserWindow, (() => void)[]>();

/**
 * Notes how to free something that a window owns; all of it is freed at the window's close, in the
 * order noted. What a window got while it was closing, as after a wait, is freed at once.
 */
export function releaseWithWindow(window: BrowserWindow, release: () => void): void {
  if (window.isDestroyed()) return run(release);
  const known = owned.get(window);
  if (known) return void known.push(release);
  const releases = [release];
  owned.set(window, releases);
  window.once('closed', () => releases.forEach(run));
}
