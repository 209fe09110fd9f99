/** A window with unsaved edits neither closes nor loads anew before its user has agreed. */
import { app, type BrowserWindow } from 'electron';
import { showRendererMessageBox } from '../bridge/messageBoxes.ts';
import { SingleFlight } from '../lib/singleFlight.ts';
import { releaseWithWindow } from '../lib/windowResources.ts';

/**
 * What a question names of the edits, as the pages have told. The platform wants to know at once
 * whether a page may go, and the user answers later: so the step is refused, and taken again when
 * the window is no longer in here.
 */
const unsaved = new Map<BrowserWindow, string>();
const questions = new SingleFlight<BrowserWindow, boolean>();

export function noteUnsavedEdits(window: BrowserWindow, hasEdits: boolean, names = ''): void {
  if (hasEdits) unsaved.set(window, names);
  else unsaved.delete(window);
}

async function askToDiscard(window: BrowserWindow): Promise<boolean> {
  const names = unsaved.get(window);
  if (names === undefined) return true;
  if (window.isMinimized()) window.restore();
  window.show();
  const { response } = await showRendererMessageBox(
    {
      type: 'warning',
      title: '放弃未保存的修改？',
      message: `此窗口中有内容尚未保存${names && `（${names}）`}，继续将放弃这些修改。`,
      buttons: ['继续编辑', '放弃修改'],
      cancelId: 0,
    },
    window,
  );
  return response === 1;
}

/** Asks in one window after the other. All edits stay guarded until `discardUnsavedEdits`. */
export async function mayDiscardEdits(
  windows: Iterable<BrowserWindow> = unsaved.keys(),
): Promise<boolean> {
  for (const window of windows) {
    if (!(await questions.run(window, () => askToDiscard(window)))) return false;
  }
  return true;
}

/** The same for one window, whose edits are then no longer guarded. */
export async function discardEditsOf(window: BrowserWindow): Promise<boolean> {
  if (!(await mayDiscardEdits([window]))) return false;
  unsaved.delete(window);
  return true;
}

export const discardUnsavedEdits = (): void => unsaved.clear();

export function guardUnsavedEdits(window: BrowserWindow): void {
  const page = window.webContents;
  const forget = () => void unsaved.delete(window);
  async function askThen(step: () => void): Promise<void> {
    if ((await discardEditsOf(window)) && !window.isDestroyed()) step();
  }
  window.on('close', (event) => {
    if (!unsaved.has(window)) return;
    event.preventDefault();
    void askThen(() => window.close());
  });
  // Closing has been answered above, so a page that still has its edits is about to be reloaded.
  page.on('will-prevent-unload', (event) => {
    if (unsaved.has(window)) void askThen(() => window.reload());
    // What is prevented here is the page's refusal.
    else event.preventDefault();
  });
  page.on('did-navigate', forget);
  page.on('render-process-gone', forget);
  releaseWithWindow(window, forget);
}

/** No window closes unless all of them may. */
export function guardQuitting(): void {
  async function askThenQuit(): Promise<void> {
    if (!(await mayDiscardEdits())) return;
    discardUnsavedEdits();
    app.quit();
  }
  app.on('before-quit', (event) => {
    if (unsaved.size === 0) return;
    event.preventDefault();
    void askThenQuit();
  });
}
