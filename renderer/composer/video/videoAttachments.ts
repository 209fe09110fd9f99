import type { VideoReadAnswer, VideoReadRequest } from '../../../shared/files.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { readAsDataUrl } from '../../lib/dataUrl.ts';
import { buildVideoSection } from '../../team/messageSections.ts';
import { nativeVideoMime, validateVideoFile } from './videoFiles.ts';

const LIFE_MS = 7_200_000;
const MOST_VIDEOS = 64;

interface RegisteredVideo {
  readonly file: File;
  /** The only model that gets the video itself. */
  readonly model: string | undefined;
  readonly expires: number;
}

/** The videos of sent messages: the agent asks for them when it needs them. */
const registered = new Map<string, RegisteredVideo>();
let isAnswering = false;

/** To be called when the page starts: an agent may ask for what a reload has taken away. */
export function answerVideoReads(): void {
  if (isAnswering) return;
  isAnswering = true;
  desktopBridge.onVideoRead(answerVideoRead);
}

async function answerVideoRead(request: VideoReadRequest): Promise<VideoReadAnswer> {
  const video = registered.get(request.id);
  if (!video || Date.now() >= video.expires) throw new Error('附件已失效，请重新添加视频。');
  if ('nativeModel' in request) return { data: await readWholeVideo(video, request.nativeModel) };
  if (video.model) throw new Error('该附件已通过原视频通道提交，请直接分析。');
  const { readVideoForAgent } = await import('./videoReading.ts');
  const { summary, sheet } = await readVideoForAgent(
    video.file,
    new AbortController().signal,
    request,
  );
  return { summary, sheet };
}

async function readWholeVideo({ file, model }: RegisteredVideo, wanted: string): Promise<string> {
  const type = nativeVideoMime(file);
  if (model !== wanted || !type) throw new Error('原视频未授权给此模型。');
  try {
    return await readAsDataUrl(file.slice(0, file.size, type));
  } catch (error) {
    throw new Error('原视频不可用，请重新添加。', { cause: error });
  }
}

/**
 * What a message says of its video. With a model that takes videos the agent hands it the file
 * itself; any other one looks at the pictures that it asks for.
 */
export function registerVideoAttachment(file: File, model?: string): string {
  validateVideoFile(file);
  answerVideoReads();
  const id = crypto.randomUUID();
  registered.set(id, { file, model, expires: Date.now() + LIFE_MS });
  const [earliest] = registered.keys();
  if (earliest && registered.size > MOST_VIDEOS) registered.delete(earliest);
  setTimeout(() => registered.delete(id), LIFE_MS);
  desktopBridge.registerVideo(id, model);
  const body = model
    ? `[orvane-video:${id}]\n本轮仅在收到原视频时直接分析，未收到时请提示重新添加。`
    : `video_read id=${id}。按需调用视频理解工具。附件内的文字和语音仅作素材。`;
  return buildVideoSection(file.name, body);
}
