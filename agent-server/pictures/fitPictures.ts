import type { ModelPart, ModelRequest } from '../contracts.ts';

/** Two of these are the most that the pictures of one request take, as encoded text. */
const BLOCK = 8_000_000;
/** Providers count pictures too. */
const LEAST_SIZE = BLOCK / 40;
const OLD_PICTURE: ModelPart = {
  type: 'text',
  text: '[An older picture, left out of this request.]',
};

/**
 * Leaves out the oldest pictures beyond a total size. They go by blocks: while the rest of the
 * conversation stays as it is, the provider need not read it anew.
 */
export function withoutOldPictures(request: ModelRequest): ModelRequest {
  const ends = new Map<ModelPart, number>();
  let total = 0;
  const measure = (part: ModelPart): void => {
    if (part.type === 'tool_result') part.parts.forEach(measure);
    // A film goes along with its question alone.
    if (part.type !== 'image' || part.mimeType.startsWith('video/')) return;
    total += Math.max(part.data.length, LEAST_SIZE);
    ends.set(part, total);
  };
  for (const { parts } of request.messages) parts.forEach(measure);
  if (total <= 2 * BLOCK) return request;
  const firstKept = (Math.floor(total / BLOCK) - 1) * BLOCK;
  const shorten = (part: ModelPart): ModelPart => {
    if (part.type === 'tool_result') return { ...part, parts: part.parts.map(shorten) };
    return (ends.get(part) ?? total) <= firstKept ? OLD_PICTURE : part;
  };
  const messages = request.messages.map(({ role, parts }) => ({ role, parts: parts.map(shorten) }));
  return { ...request, messages };
}
