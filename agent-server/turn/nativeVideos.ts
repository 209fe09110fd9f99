import { isCloudProvider } from '../../shared/cloudModels.ts';
import type { ChosenModel, ModelMessage, ModelPart, ModelRequest } from '../contracts.ts';
import { askBridge } from '../extensions/bridgeClient.ts';
import { knowledgeBridge } from '../extensions/knowledge/knowledge.ts';
import type { Run } from './run.ts';

/** A line by which a window offers the model a video as it is. */
const OFFER = /^\[orvane-video:([0-9a-f-]{36})\]$/gm;
const READ_LIMIT_MS = 35_000;

/** Each turn reads a video once, however many requests it sends. */
const readInTurn = new WeakMap<Run, Map<string, Promise<ModelPart | undefined>>>();

async function readVideo(id: string, model: string, run: Run): Promise<ModelPart | undefined> {
  const signal = AbortSignal.any([run.signal, AbortSignal.timeout(READ_LIMIT_MS)]);
  const request = { method: 'native_video', id, model };
  try {
    const { data } = await askBridge(knowledgeBridge(), request, signal);
    const [, mimeType, base64] = /^data:(video\/[^;,]+);base64,(.*)$/.exec(String(data)) ?? [];
    return mimeType && base64 ? { type: 'image', data: base64, mimeType } : undefined;
  } catch {
    run.signal.throwIfAborted();
    // The message tells the model what to say when no video came.
    return undefined;
  }
}

const offeredIn = ({ parts }: ModelMessage): string[] =>
  parts.flatMap((part) =>
    part.type === 'text' ? Array.from(part.text.matchAll(OFFER), ([, id = '']) => id) : [],
  );

/** The request with the videos that the user's latest message offers to this very model. */
export async function withOfferedVideos(
  request: ModelRequest,
  { provider, model }: ChosenModel,
  run: Run,
): Promise<ModelRequest> {
  if (!isCloudProvider(provider) || !knowledgeBridge()) return request;
  const isSaid = ({ role, parts }: ModelMessage) =>
    role === 'user' && parts.some(({ type }) => type === 'text');
  const index = request.messages.findLastIndex(isSaid);
  const message = request.messages[index];
  const offered = message ? offeredIn(message) : [];
  if (!message || offered.length === 0) return request;
  const read = readInTurn.get(run) ?? new Map<string, Promise<ModelPart | undefined>>();
  readInTurn.set(run, read);
  const videos: ModelPart[] = [];
  // The videos go one after the other: the window reads only a few at once.
  for (const id of offered) {
    const reading = read.get(id) ?? readVideo(id, model, run);
    read.set(id, reading);
    const video = await reading;
    if (video) videos.push(video);
  }
  const messages = request.messages.with(index, {
    ...message,
    parts: [...message.parts, ...videos],
  });
  return { ...request, messages };
}
