/*
 * Shows the chooser page in a window of its own and turns what happens there into one option id or
 * undefined. A link, Escape, closing, the time limit and the caller's signal all settle the same
 * promise; the first one counts, and the window is then destroyed.
 */
import { BrowserWindow } from 'electron';
import { foreignPagePreferences } from '../../views/foreignPages.ts';
import { CHOOSE, isChoosable, renderModelChooserPage } from './chooserPage.ts';
import type { ModelChooserRequest } from './contracts.ts';

const CHOICE_MS = 120_000;
const FRAME_HEIGHT = 285;
const ROW_HEIGHT = 76;
const MOST_HEIGHT = 640;

function createWindow({ options }: ModelChooserRequest): BrowserWindow {
  const parent = BrowserWindow.getFocusedWindow();
  // Two options give 285 + 2 × 76 = 437 pixels; five would give 665 and are held at 640, where the
  // list scrolls.
  return new BrowserWindow({
    ...(parent && { parent, modal: true }),
    width: 560,
    height: Math.min(MOST_HEIGHT, FRAME_HEIGHT + ROW_HEIGHT * options.length),
    minWidth: 420,
    minHeight: 360,
    show: false,
    title: 'Orvane · Sorvel',
    autoHideMenuBar: true,
    webPreferences: { ...foreignPagePreferences('orvane-sorvel-chooser'), javascript: false },
  });
}

/** The option that a link of the page stands for, if it can be chosen. */
export function findChoice(
  address: string,
  { options, balance }: ModelChooserRequest,
): number | undefined {
  // Any other address, the one for cancelling included, leaves no digits and so means no choice.
  const digits = address.startsWith(CHOOSE) ? address.slice(CHOOSE.length) : '';
  if (!/^\d+$/.test(digits)) return undefined;
  return options.find((option) => option.id === Number(digits) && isChoosable(option, balance))?.id;
}

/** Answers nothing when the window was closed or nobody has chosen in time. `gaveUp` closes it. */
export async function chooseModelOption(
  request: ModelChooserRequest,
  gaveUp?: AbortSignal,
): Promise<number | undefined> {
  if (gaveUp?.aborted) return undefined;
  // A lone surrogate in a name would make `encodeURIComponent` throw, so it is replaced first.
  const page = renderModelChooserPage(request).toWellFormed();
  const window = createWindow(request);
  const { promise, resolve } = Promise.withResolvers<number | undefined>();
  const cancel = () => resolve(undefined);
  const timer = setTimeout(cancel, CHOICE_MS);
  gaveUp?.addEventListener('abort', cancel);
  window.once('closed', cancel);
  window.webContents.on('before-input-event', (_event, { key }) => {
    if (key === 'Escape') cancel();
  });
  window.webContents.setWindowOpenHandler(() => ({ action: 'deny' }));
  window.webContents.on('will-navigate', (event) => {
    // No link may really be followed: its address is only read. `loadURL` does not raise this
    // event itself.
    event.preventDefault();
    resolve(findChoice(event.url, request));
  });
  // The window stays hidden until the page has loaded, and a failed load counts as cancelling. It
  // may already be destroyed by then, when showing it would throw.
  window
    .loadURL(`data:text/html;charset=utf-8,${encodeURIComponent(page)}`)
    .then(() => window.isDestroyed() || window.show(), cancel);
  try {
    return await promise;
  } finally {
    clearTimeout(timer);
    gaveUp?.removeEventListener('abort', cancel);
    if (!window.isDestroyed()) window.destroy();
  }
}
