import type { ModelPart, ModelRequest } from '../contracts.ts';
import { isLarge, smallPicture } from './smallPicture.ts';

/** Two of these are the most that the pictures of one request take, as encoded text. */
const BLOCK = 8_000_000;
/** Providers count pictures too. */
const LEAST_SIZE = BLOCK / 40;
/** About what is left of a large picture. */
const SCALED_SIZE = 800_000;
const OLD_PICTURE: ModelPart = {
  type: 'text',
  text: '[An older picture, left out of this request.]',
};

type Picture = Extract<ModelPart, { type: 'image' }>;

/** A film goes along with its question alone. */
const isPicture = (part: ModelPart): part is Picture =>
  part.type === 'image' && !part.mimeType.startsWith('video/');

const picturesIn = (parts: readonly ModelPart[]): Picture[] =>
  parts.flatMap((part) => {
    if (part.type === 'tool_result') return picturesIn(part.parts);
    return isPicture(part) ? [part] : [];
  });

/**
 * The oldest pictures beyond a total size. They go by blocks: while the rest of the conversation
 * stays as it is, the provider need not read it anew.
 */
function findOld(pictures: readonly Picture[], large: ReadonlySet<Picture>): Set<Picture> {
  let total = 0;
  const ends = pictures.map((picture) => {
    const size = large.has(picture) ? SCALED_SIZE : picture.data.length;
    total += Math.max(size, LEAST_SIZE);
    return total;
  });
  const firstKept = total > 2 * BLOCK ? (Math.floor(total / BLOCK) - 1) * BLOCK : 0;
  return new Set(pictures.filter((_, index) => ends[index]! <= firstKept));
}

/** Makes large pictures smaller and leaves out old ones, as far as providers would refuse them. */
export async function fitPictures(
  request: ModelRequest,
  signal: AbortSignal,
): Promise<ModelRequest> {
  const pictures = request.messages.flatMap(({ parts }) => picturesIn(parts));
  const large = new Set(pictures.filter(isLarge));
  const old = findOld(pictures, large);
  if (large.size === 0 && old.size === 0) return request;
  const fitting = new Map<ModelPart, ModelPart>();
  for (const picture of pictures) {
    if (old.has(picture)) fitting.set(picture, OLD_PICTURE);
    // One after the other: each takes much memory.
    else if (large.has(picture)) {
      fitting.set(picture, { type: 'image', ...(await smallPicture(picture, signal)) });
    }
  }
  const fit = (part: ModelPart): ModelPart =>
    part.type === 'tool_result'
      ? { ...part, parts: part.parts.map(fit) }
      : (fitting.get(part) ?? part);
  const messages = request.messages.map(({ role, parts }) => ({ role, parts: parts.map(fit) }));
  return { ...request, messages };
}
