/** The page that lies over the whole screen while the user selects a part of it. */

/** The edges in fractions of the page. */
export interface Selection {
  readonly left: number;
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
}

/**
 * The policy lets the page use its inline styles and load nothing; the code that handles the
 * pointer is not part of it but is injected by askForRegion.
 */
const page = `<!doctype html>
<html lang="zh-CN">
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">
<title>截图</title>
<style>
  html, body { margin: 0; height: 100%; overflow: hidden; background: transparent; }
  #layer { position: fixed; inset: 0; touch-action: none; user-select: none;
    background: rgb(0 0 0 / 0.16); }
  #hint { position: absolute; top: 24px; left: 50%; translate: -50%; padding: 9px 16px;
    border-radius: 9999px; background: rgb(24 24 27 / 0.88); color: #fff; white-space: nowrap;
    font: 500 14px/22px "Segoe UI", "PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif; }
  #region { position: absolute; display: none; box-sizing: border-box; border: 2px solid #f97316;
    box-shadow: 0 0 0 100vmax rgb(0 0 0 / 0.4); }
</style>
<div id="layer"><div id="hint">按住鼠标拖动框选 · 松开添加到对话 · Esc 取消</div><div id="region"></div></div>`;

/**
 * The page contains # in its colours and ids, which unencoded would begin the fragment and cut the
 * document short.
 */
export const selectionPageUrl = `data:text/html;charset=utf-8,${encodeURIComponent(page)}`;

/** Runs in the page, from its source text. */
export function selectRegion(): Promise<Selection | null> {
  // Only the text of this function reaches the page, so it may use its own locals and the page's
  // globals but nothing else from this module. The limit is in CSS pixels.
  const SMALLEST = 4;
  const find = (id: string) => document.getElementById(id)!;
  const [layer, hint, region] = [find('layer'), find('hint'), find('region')];
  // Only the first resolve counts, so a pointerup after a right click changes nothing.
  const { promise, resolve } = Promise.withResolvers<Selection | null>();
  let start: { x: number; y: number } | undefined;

  // A captured pointer can report places outside the page. Clamping keeps the fractions within 0
  // to 1, which cropRectangle demands.
  const clamp = (value: number, most: number) => Math.min(Math.max(value, 0), most);
  const placeOf = (event: PointerEvent) => ({
    x: clamp(event.clientX, innerWidth),
    y: clamp(event.clientY, innerHeight),
  });
  // Sorts the corners, so the direction of the drag does not matter: from (300, 200) to (100, 50)
  // gives left 100, top 50, right 300, bottom 200.
  const areaTo = (event: PointerEvent, from: { x: number; y: number }) => {
    const to = placeOf(event);
    const [left, right] = [Math.min(from.x, to.x), Math.max(from.x, to.x)];
    const [top, bottom] = [Math.min(from.y, to.y), Math.max(from.y, to.y)];
    return { left, top, right, bottom };
  };

  layer.addEventListener('contextmenu', (event) => {
    event.preventDefault();
    resolve(null);
  });
  layer.addEventListener('pointercancel', () => resolve(null));
  layer.addEventListener('pointerdown', (event) => {
    if (!event.isTrusted || !event.isPrimary || event.button !== 0) return;
    start = placeOf(event);
    // Keeps the move and up events coming to the layer when the pointer leaves it.
    layer.setPointerCapture(event.pointerId);
    hint.hidden = true;
    // A ground without any colour would let the pointer through to what lies below.
    layer.style.background = 'rgb(0 0 0 / 0.01)';
  });
  layer.addEventListener('pointermove', (event) => {
    if (!start || !event.isPrimary) return;
    const { left, top, right, bottom } = areaTo(event, start);
    const [width, height] = [right - left, bottom - top];
    region.style.cssText = `display: block; left: ${left}px; top: ${top}px; width: ${width}px; height: ${height}px`;
  });
  layer.addEventListener('pointerup', (event) => {
    if (!start || !event.isTrusted || !event.isPrimary || event.button !== 0) return;
    const { left, top, right, bottom } = areaTo(event, start);
    // A plain click, or a drag 3 pixels wide, counts as giving up.
    if (right - left < SMALLEST || bottom - top < SMALLEST) return resolve(null);
    // Fractions do not depend on the display's scale: 480 on a page 1920 wide is 0.25.
    resolve({
      left: left / innerWidth,
      top: top / innerHeight,
      right: right / innerWidth,
      bottom: bottom / innerHeight,
    });
  });
  layer.style.cursor = 'crosshair';
  return promise;
}
