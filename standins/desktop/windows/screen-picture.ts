import { NativeImage, nativeImage } from '../system/images.ts';
import { type Bitmap, draw, readPng, writePng } from '../system/png.ts';
import { screen } from '../system/screens.ts';
import { focusedWindows } from './open-windows.ts';
import type { WebContents } from './web-contents.ts';

const DESKTOP_GREY = 160;

/**
 * The real screen cannot be seen from here. In its place stands the window that had the focus last,
 * on an empty desktop, or the PNG file that `DESKTOP_SCREEN` names.
 */
async function takeScreenPicture(): Promise<NativeImage> {
  const file = process.env['DESKTOP_SCREEN'];
  if (file) return nativeImage.createFromPath(file);
  const { bounds, scaleFactor } = screen.getPrimaryDisplay();
  const [width, height] = [bounds.width, bounds.height].map((size) =>
    Math.round(size * scaleFactor),
  );
  const desktop: Bitmap = {
    width: width!,
    height: height!,
    points: Buffer.alloc(
      width! * height! * 4,
      Buffer.from([DESKTOP_GREY, DESKTOP_GREY, DESKTOP_GREY, 255]),
    ),
  };
  const window = [...focusedWindows].findLast(({ isTransparent }) => !isTransparent);
  if (window) {
    const picture = readPng((await window.capturePage()).toPNG());
    const { x, y } = window.getBounds();
    const place = [x - bounds.x, y - bounds.y].map((distance) =>
      Math.round(distance * scaleFactor),
    );
    draw(picture, desktop, place[0]!, place[1]!);
  }
  return new NativeImage(writePng(desktop));
}

function setGround(picture: string): void {
  const ground = `url(${picture}) 0 0 / 100vw 100vh no-repeat`;
  document.documentElement.style.setProperty('background', ground, 'important');
}

/** Chromium draws no transparent windows: the page gets the picture of the screen as its ground. */
export function showWhatLiesBehind(contents: WebContents): void {
  contents.page
    .then(({ session }) => session.send('Page.setBypassCSP', { enabled: true }))
    .catch(() => {});
  contents.on('dom-ready', () => {
    takeScreenPicture()
      .then((picture) => contents.callInPage(setGround, picture.toDataURL()))
      .catch(() => {});
  });
}

export const desktopCapturer = {
  async getSources(_options: object) {
    const { id, label: name } = screen.getPrimaryDisplay();
    const thumbnail = await takeScreenPicture();
    return [{ id: `screen:${id}:0`, name, display_id: String(id), thumbnail, appIcon: null }];
  },
};
