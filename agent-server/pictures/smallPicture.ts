import { createHash } from 'node:crypto';
import { findImageSize } from '../../shared/office/preview/imageHeaders.ts';
import { agentProcesses } from '../jobs/agentProcesses.ts';
import { oncePerObject } from '../oncePerObject.ts';
import { encodedPictureType } from './pictureType.ts';

/** Encoded, as in a request. */
export interface Picture {
  data: string;
  mimeType: string;
}

/** Providers take a little more, but each request sends all of it again. */
const LARGE_ENCODED_LENGTH = 2_000_000;
const LONGEST_SIDE = 2_000;
/** Enough to find the size behind what a camera writes about itself. */
const HEAD = 200_000;
const LIMIT_MS = 20_000;
const MOST_KEPT = 40;

/** Conversations send the same pictures again with each request. */
const kept = new Map<string, Promise<Picture | undefined>>();

export const isLarge = oncePerObject(({ data }: Picture): boolean => {
  const type = encodedPictureType(data);
  if (type !== 'image/png' && type !== 'image/jpeg') return false;
  if (data.length > LARGE_ENCODED_LENGTH) return true;
  const head = Buffer.from(data.slice(0, HEAD), 'base64');
  const size = findImageSize(head, type === 'image/png' ? 'png' : 'jpeg');
  return size !== undefined && Math.max(...size) > LONGEST_SIDE;
});

const keyOf = oncePerObject(({ data }: Picture) =>
  createHash('sha256').update(data).digest('base64'),
);

async function scale({ data }: Picture, signal: AbortSignal): Promise<Picture | undefined> {
  const limit = AbortSignal.any([signal, AbortSignal.timeout(LIMIT_MS)]);
  const jpeg = await agentProcesses.run('scalePicture', [Buffer.from(data, 'base64')], limit);
  if (!jpeg) return undefined;
  const small = Buffer.from(jpeg).toString('base64');
  // A small file is here for its long sides, which providers refuse among many pictures.
  const isOfUse = data.length <= LARGE_ENCODED_LENGTH || small.length < data.length;
  return isOfUse ? { data: small, mimeType: 'image/jpeg' } : undefined;
}

/** A picture as providers take it; one that cannot be made smaller stays as it is. */
export async function smallPicture(picture: Picture, signal: AbortSignal): Promise<Picture> {
  if (!isLarge(picture)) return picture;
  const key = keyOf(picture);
  const known = kept.get(key);
  const scaling = known ?? scale(picture, signal).catch(() => undefined);
  kept.delete(key);
  kept.set(key, scaling);
  const [oldest] = kept.keys();
  if (kept.size > MOST_KEPT && oldest) kept.delete(oldest);
  const small = await scaling;
  // The next request may try again what was stopped.
  if (signal.aborted) kept.delete(key);
  return small ?? picture;
}
