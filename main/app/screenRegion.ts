import { once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import {
  BrowserWindow,
  desktopCapturer,
  type Display,
  type NativeImage,
  type Rectangle,
  screen,
  type Size,
} from 'electron';
import { foreignPagePreferences } from '../views/foreignPages.ts';
import { selectRegion, type Selection, selectionPageUrl } from './screenSelection.ts';

const SELECTION_LIMIT_MS = 90_000;
/** The selection window takes this long to leave the screen. */
const DISAPPEARING_MS = 90;
const LONGEST_SIDE = 4_096;
const LARGEST_PNG_BYTES = 16_777_216;

/** The system slides a window out of full screen, which takes it a second. */
const LEAVING_LIMIT_MS = 3_000;

/** The whole program takes one picture at a time. */
let isCapturing = false;

/** Turns a selection in fractions of an image into its pixels. */
export function cropRectangle(
  { left, top, right, bottom }: Selection,
  { width, height }: Size,
): Rectangle {
  const isInside = [left, top, right, bottom].every((fraction) => fraction >= 0 && fraction <= 1);
  if (!isInside || right <= left || bottom <= top || width <= 0 || height <= 0) {
    throw new Error('无效截图区域');
  }
  const [x, y] = [Math.floor(left * width), Math.floor(top * height)];
  return { x, y, width: Math.ceil(right * width) - x, height: Math.ceil(bottom * height) - y };
}

function createOverlay(bounds: Rectangle): BrowserWindow {
  const overlay = new BrowserWindow({
    ...bounds,
    show: false,
    frame: false,
    transparent: true,
    hasShadow: false,
    alwaysOnTop: true,
    skipTaskbar: true,
    resizable: false,
    movable: false,
    enableLargerThanScreen: true,
    webPreferences: foreignPagePreferences('orvane-screenshot'),
  });
  overlay.webContents.setWindowOpenHandler(() => ({ action: 'deny' }));
  return overlay;
}

/** Aborts when the user gives up, or one of the two windows is gone. */
function watchForCancelling(window: BrowserWindow, overlay: BrowserWindow) {
  const cancelling = new AbortController();
  const cancel = () => cancelling.abort();
  const timer = setTimeout(cancel, SELECTION_LIMIT_MS);
  window.once('closed', cancel);
  overlay.once('closed', cancel);
  overlay.on('blur', cancel);
  overlay.webContents.on('before-input-event', (_event, { key }) => {
    if (key === 'Escape') cancel();
  });
  const stop = () => {
    clearTimeout(timer);
    window.off('closed', cancel);
  };
  return { signal: cancelling.signal, stop };
}

/** What the user selects, in fractions of the display. */
async function askForRegion(
  window: BrowserWindow,
  overlay: BrowserWindow,
  { bounds }: Display,
  signal: AbortSignal,
): Promise<Selection | null> {
  const isLoaded = await overlay.loadURL(selectionPageUrl).then(
    () => true,
    () => false,
  );
  if (!isLoaded || signal.aborted || !window.isFocused()) return null;
  const { promise: cancelled, resolve } = Promise.withResolvers<null>();
  signal.addEventListener('abort', () => resolve(null), { once: true });
  const selecting = overlay.webContents.executeJavaScript(`(${selectRegion.toString()})()`);
  window.hide();
  overlay.setAlwaysOnTop(true, 'screen-saver');
  overlay.setBounds(bounds);
  overlay.show();
  // The page goes with its window, and its answer with it.
  const answer = selecting.catch(() => null) as Promise<Selection | null>;
  const selected = await Promise.race([answer, cancelled]);
  if (!selected || signal.aborted) return null;
  const area = overlay.getContentBounds();
  const across = (part: number) => (area.x - bounds.x + area.width * part) / bounds.width;
  const down = (part: number) => (area.y - bounds.y + area.height * part) / bounds.height;
  return {
    left: across(selected.left),
    top: down(selected.top),
    right: across(selected.right),
    bottom: down(selected.bottom),
  };
}

function isUnchanged({ id, bounds, scaleFactor }: Display): boolean {
  const now = screen.getAllDisplays().find((display) => display.id === id);
  const isSamePlace = (['x', 'y', 'width', 'height'] as const).every(
    (side) => now?.bounds[side] === bounds[side],
  );
  return isSamePlace && now?.scaleFactor === scaleFactor;
}

async function takePicture({ id, size, scaleFactor }: Display): Promise<NativeImage> {
  const scale = Math.min(scaleFactor, LONGEST_SIDE / Math.max(size.width, size.height));
  const thumbnailSize = {
    width: Math.round(size.width * scale),
    height: Math.round(size.height * scale),
  };
  const sources = await desktopCapturer.getSources({ types: ['screen'], thumbnailSize });
  const own = sources.find((source) => source.display_id === String(id));
  // Some systems do not say which display an image shows.
  const isOnlyOne = sources.length === 1 && screen.getAllDisplays().length === 1;
  const unnamed = isOnlyOne && !sources[0]?.display_id ? sources[0] : undefined;
  const picture = (own ?? unnamed)?.thumbnail;
  if (!picture || picture.isEmpty()) throw new Error('屏幕不可用');
  return picture;
}

/** On macOS a window in full screen has its own desktop, which stays black once it is hidden. */
async function leaveOwnDesktop(window: BrowserWindow): Promise<boolean> {
  if (process.platform !== 'darwin' || !window.isFullScreen()) return false;
  const hasLeft = once(window, 'leave-full-screen');
  window.setFullScreen(false);
  await Promise.race([hasLeft, sleep(LEAVING_LIMIT_MS)]);
  return true;
}

/**
 * Has the user drag a rectangle over the screen that the window is on, and answers that part of it
 * as PNG. Null when the user gives up, or while another capture runs.
 */
export async function captureScreenRegion(window: BrowserWindow): Promise<Uint8Array | null> {
  if (isCapturing || window.isDestroyed() || !window.isFocused() || !window.isVisible())
    return null;
  isCapturing = true;
  let overlay: BrowserWindow | undefined;
  let stopWatching = () => {};
  let wasFullScreen = false;
  try {
    wasFullScreen = await leaveOwnDesktop(window);
    if (window.isDestroyed()) return null;
    const display = screen.getDisplayMatching(window.getBounds());
    overlay = createOverlay(display.bounds);
    const { signal, stop } = watchForCancelling(window, overlay);
    stopWatching = stop;
    const region = await askForRegion(window, overlay, display, signal);
    if (!region) return null;
    overlay.destroy();
    await sleep(DISAPPEARING_MS);
    if (!isUnchanged(display)) return null;
    const picture = await takePicture(display);
    const png = picture.crop(cropRectangle(region, picture.getSize())).toPNG();
    if (png.length === 0 || png.length > LARGEST_PNG_BYTES) throw new Error('截图过大');
    return png;
  } finally {
    stopWatching();
    if (overlay && !overlay.isDestroyed()) overlay.destroy();
    if (!window.isDestroyed()) {
      if (!window.isVisible()) window.show();
      if (wasFullScreen) window.setFullScreen(true);
    }
    isCapturing = false;
  }
}
