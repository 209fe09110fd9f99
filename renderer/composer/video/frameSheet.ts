import { unreadableVideo, waitForMediaEvent } from './mediaEvents.ts';

const MOST_FRAMES = 36;
const SHEET_SIDE = 1536;
const CAPTION_HEIGHT = 30;
const LEAST_CELL_WIDTH = 128;
const LONGEST_SHEET = 184_320;
/** Small drawings by which two moments are compared. */
const [PROBE_WIDTH, PROBE_HEIGHT] = [16, 10];
/** A difference that is worth a frame of its own, in colour values. */
const CHANGE = 12;
/** The middle of a slot is taken unless another moment shows clearly more that is new. */
const MIDDLE_BONUS = 6;

export interface SheetOptions {
  /** Seconds from the beginning. */
  readonly start?: unknown;
  readonly end?: unknown;
  readonly count?: unknown;
}

interface FrameSheet {
  /** A JPEG data URL. */
  readonly sheet: string;
  /** The time of each frame. */
  readonly stamps: readonly string[];
  /** Where to read on, when the sheet stops short of the wanted end. */
  readonly next?: number;
}

export interface FramePlan {
  readonly start: number;
  readonly span: number;
  readonly slots: number;
  readonly isCounted: boolean;
  readonly next?: number;
}

export function planFrames(
  duration: number,
  { start: from, end: to, count }: SheetOptions,
): FramePlan {
  const [start, end] = [from ?? 0, to ?? duration];
  const isCounted = count !== undefined && count !== null;
  if (
    typeof start !== 'number' ||
    typeof end !== 'number' ||
    !(start >= 0 && start < end && end <= duration) ||
    (isCounted && !(Number.isSafeInteger(count) && Number(count) >= 1))
  ) {
    throw new Error('请在视频时长内指定起止秒数，帧数须为正整数。');
  }
  const length = end - start;
  const wanted = isCounted ? Number(count) : Math.ceil(Math.min(2 * length, 3 * Math.sqrt(length)));
  const slots = Math.min(MOST_FRAMES, wanted);
  if (!isCounted || wanted === slots) return { start, span: length, slots, isCounted };
  const span = (length * slots) / wanted;
  return { start, span, slots, isCounted, next: start + span };
}

/** The places within a slot that are looked at. */
function candidatesOf(slot: number, { slots, span, isCounted }: FramePlan): readonly number[] {
  const edge = Math.min(0.1, (0.35 * slots) / span);
  if (slots === 1 || isCounted) return [0.5];
  if (slot === 0) return [edge];
  return slot === slots - 1 ? [1 - edge] : [0.17, 0.5, 0.83];
}

function layOut(slots: number, { videoWidth, videoHeight }: HTMLVideoElement) {
  const columns = Math.ceil(Math.sqrt(slots));
  const rows = Math.ceil(slots / columns);
  const scale = Math.min(
    1,
    SHEET_SIDE / (columns * videoWidth),
    (SHEET_SIDE / rows - CAPTION_HEIGHT) / videoHeight,
  );
  const width = Math.max(1, Math.floor(videoWidth * scale));
  const height = Math.max(1, Math.floor(videoHeight * scale));
  return { columns, rows, width, height, cellWidth: Math.max(LEAST_CELL_WIDTH, width) };
}

/** Canvases keep their memory until they are small. */
class Canvases {
  readonly #made: HTMLCanvasElement[] = [];

  make(width: number, height: number): CanvasRenderingContext2D {
    const canvas = document.createElement('canvas');
    this.#made.push(canvas);
    Object.assign(canvas, { width, height });
    const context = canvas.getContext('2d', { willReadFrequently: width === PROBE_WIDTH });
    if (!context) throw unreadableVideo();
    return context;
  }

  release(): void {
    for (const canvas of this.#made) canvas.width = 0;
  }
}

/** A video has sometimes found its new place before it can be drawn from there. */
const nextFrame = (video: HTMLVideoElement) =>
  new Promise((resolve) => video.requestVideoFrameCallback(resolve));

/** A window out of sight gets no frames, and draws the right one soon. */
const FRAME_LIMIT_MS = 40;
const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/** Tells how much of the picture is new since the moment that was looked at before. */
function changeDetector(video: HTMLVideoElement, probe: CanvasRenderingContext2D): () => number {
  let before: Uint8ClampedArray | undefined;
  return () => {
    probe.drawImage(video, 0, 0, PROBE_WIDTH, PROBE_HEIGHT);
    const { data } = probe.getImageData(0, 0, PROBE_WIDTH, PROBE_HEIGHT);
    const known = before ?? data;
    before = data;
    return (
      data.reduce((sum, value, index) => sum + Math.abs(value - known[index]!), 0) / data.length
    );
  };
}

/** One picture of many moments, each with its time below. */
export async function buildFrameSheet(
  video: HTMLVideoElement,
  signal: AbortSignal,
  options: SheetOptions,
): Promise<FrameSheet> {
  const plan = planFrames(video.duration, options);
  const { columns, rows, width, height, cellWidth } = layOut(plan.slots, video);
  const cellHeight = height + CAPTION_HEIGHT;
  const canvases = new Canvases();
  try {
    const sheet = canvases.make(columns * cellWidth, rows * cellHeight);
    sheet.fillStyle = '#111';
    sheet.fillRect(0, 0, sheet.canvas.width, sheet.canvas.height);
    sheet.font = 'bold 20px sans-serif';
    sheet.fillStyle = '#fff';
    const changeNow = changeDetector(video, canvases.make(PROBE_WIDTH, PROBE_HEIGHT));
    const stamps: string[] = [];
    const longestGap = Math.ceil(Math.sqrt(plan.slots));
    let lastSlot = -Infinity;
    for (let slot = 0; slot < plan.slots; slot++) {
      const left = (stamps.length % columns) * cellWidth;
      const top = Math.floor(stamps.length / columns) * cellHeight;
      const isDue = plan.isCounted || slot === plan.slots - 1 || slot - lastSlot >= longestGap;
      let best = -1;
      let stamp = '';
      for (const place of candidatesOf(slot, plan)) {
        const time = plan.start + ((slot + place) * plan.span) / plan.slots;
        const shown = nextFrame(video);
        await waitForMediaEvent(video, 'seeked', signal, () => (video.currentTime = time));
        await Promise.race([shown, sleep(FRAME_LIMIT_MS)]);
        if (video.readyState < HTMLMediaElement.HAVE_CURRENT_DATA || video.error) {
          throw unreadableVideo();
        }
        const change = changeNow();
        const score = change + (place === 0.5 ? MIDDLE_BONUS : 0);
        if (!(isDue || change > CHANGE) || score <= best) continue;
        best = score;
        sheet.drawImage(video, left + Math.floor((cellWidth - width) / 2), top, width, height);
        stamp = `${time.toFixed(2)}s`;
      }
      if (!stamp) continue;
      sheet.fillText(stamp, left + 8, top + height + 22);
      stamps.push(stamp);
      lastSlot = slot;
    }
    const usedHeight = Math.ceil(stamps.length / columns) * cellHeight;
    const used = canvases.make(sheet.canvas.width, usedHeight);
    used.drawImage(sheet.canvas, 0, 0);
    return {
      sheet: compressFrameSheet(used.canvas, canvases),
      stamps,
      ...(plan.next !== undefined && { next: plan.next }),
    };
  } finally {
    canvases.release();
  }
}

function compressFrameSheet(sheet: HTMLCanvasElement, canvases: Canvases): string {
  for (const scale of [1, 0.8, 0.6, 0.4]) {
    const [width, height] = [Math.round(sheet.width * scale), Math.round(sheet.height * scale)];
    const scaled = canvases.make(width, height);
    scaled.drawImage(sheet, 0, 0, width, height);
    for (const quality of [0.85, 0.65, 0.48]) {
      const url = scaled.canvas.toDataURL('image/jpeg', quality);
      if (url.startsWith('data:image/jpeg;base64,') && url.length < LONGEST_SHEET) return url;
    }
  }
  throw new Error('无法压缩视频图集，请降低视频分辨率后重试。');
}
