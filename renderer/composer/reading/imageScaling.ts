import { readAsDataUrl } from '../../lib/dataUrl.ts';
import { countPixels, MOST_PIXELS } from '../../lib/pictureSize.ts';
import { withWorker } from '../../lib/workerLife.ts';
import { drawVectorImage } from './vectorImages.ts';

export type ScalingStep = readonly [longestSidePx: number, jpegQuality: number];

export interface ScalingQuestion {
  readonly picture: Blob;
  /** One after the other is taken until the picture is small enough. */
  readonly steps: readonly ScalingStep[];
  readonly mostBytes: number;
}
type Problem = 'unreadable' | 'too large';
export type ScalingAnswer = { readonly jpeg: Blob } | { readonly problem: Problem };

export class ImageScalingError extends Error {
  readonly problem: Problem;

  constructor(problem: Problem) {
    super(`The image is ${problem}`);
    this.problem = problem;
  }
}

/** The picture as a JPEG data URL. Decoding happens beside the window, which it would hold up. */
export async function scaleImage(
  picture: Blob,
  steps: readonly ScalingStep[],
  mostBytes = Infinity,
): Promise<string> {
  const drawn = picture.type === 'image/svg+xml' ? await drawVectorImage(picture) : picture;
  const pixels = await countPixels(drawn).catch(() => {
    throw new ImageScalingError('unreadable');
  });
  if (pixels > MOST_PIXELS) throw new ImageScalingError('too large');
  const worker = new Worker(new URL('imageScaling.worker.ts', import.meta.url), { type: 'module' });
  const ask = () =>
    new Promise<ScalingAnswer>((resolve) => {
      worker.addEventListener('message', ({ data }: MessageEvent<ScalingAnswer>) => resolve(data));
      const question: ScalingQuestion = { picture: drawn, steps, mostBytes };
      worker.postMessage(question);
    });
  const answer = await withWorker(worker, ask);
  if ('problem' in answer) throw new ImageScalingError(answer.problem);
  return readAsDataUrl(answer.jpeg).catch(() => {
    throw new ImageScalingError('unreadable');
  });
}

/** Makes a picture small enough for the agent: no side is longer than 1024 pixels. */
export const downscaleImageDataUrl = (picture: Blob) => scaleImage(picture, [[1024, 0.85]]);
