/*
 * Scales one picture off the window's thread and answers with a JPEG or a problem. The steps are
 * tried in order, each drawn afresh from the decoded picture, until a JPEG fits into mostBytes.
 */
import type { ScalingAnswer, ScalingQuestion } from './imageScaling.ts';

async function scale({ picture, steps, mostBytes }: ScalingQuestion): Promise<ScalingAnswer> {
  const image = await createImageBitmap(picture);
  for (const [side, quality] of steps) {
    // Never above 1, so small pictures keep their size.
    const factor = Math.min(1, side / Math.max(image.width, image.height));
    // A very thin picture keeps at least one pixel: 5000 × 2 at a side of 1024 would round to a
    // height of 0.
    const width = Math.max(1, Math.round(image.width * factor));
    const height = Math.max(1, Math.round(image.height * factor));
    const canvas = new OffscreenCanvas(width, height);
    const context = canvas.getContext('2d');
    if (!context) break;
    // JPEG knows no transparency: without a ground, dark text would stand on black.
    context.fillStyle = 'white';
    context.fillRect(0, 0, width, height);
    context.imageSmoothingQuality = 'high';
    context.drawImage(image, 0, 0, width, height);
    const jpeg = await canvas.convertToBlob({ type: 'image/jpeg', quality });
    if (jpeg.size <= mostBytes) return { jpeg };
  }
  return { problem: 'too large' };
}

addEventListener('message', ({ data }: MessageEvent<ScalingQuestion>) => {
  const unreadable: ScalingAnswer = { problem: 'unreadable' };
  // Failures are sent as an answer too, since the other side waits for a message.
  void scale(data)
    .catch(() => unreadable)
    .then((answer) => postMessage(answer));
});
