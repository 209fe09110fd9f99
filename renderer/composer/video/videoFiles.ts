import { isCloudProvider } from '../../../shared/cloudModels.ts';
import { appConfig } from '../../agent/bridge.ts';
import type { MessageAttachment } from '../sending/messageAssembly.ts';

const LARGEST_VIDEO = 150 * 1024 * 1024;
/** The videos of a message that go to a model as they are may have this size together. */
const LARGEST_NATIVE_VIDEOS = 47 * 1024 * 1024;

const nativeTypes = new Map([
  ['webm', 'video/webm'],
  ['mov', 'video/quicktime'],
  ['mp4', 'video/mp4'],
  ['m4v', 'video/mp4'],
]);
const VIDEO_MODEL = /^gemini-4-(?:hydrogen(?:-(?:low|medium|high|xhigh))?|carbon|neon)$/;

export function validateVideoFile({ size }: File): void {
  if (size === 0) throw new Error('请添加非空视频文件。');
  if (size > LARGEST_VIDEO) throw new Error('视频大小请控制在 150 MB 以内。');
}

/** The type by which models take the video itself; nothing for formats that they don't take. */
export const nativeVideoMime = ({ name }: File): string | undefined =>
  nativeTypes.get(name.slice(name.lastIndexOf('.') + 1).toLowerCase());

/** The session's model, when it takes all these videos as they are. */
export function nativeVideoModel(
  provider: string | null | undefined,
  model: string | null | undefined,
  videos: readonly File[],
): string | undefined {
  const isTaken =
    isCloudProvider(provider ?? '') &&
    VIDEO_MODEL.test(model ?? '') &&
    videos.every(nativeVideoMime) &&
    videos.reduce((sum, { size }) => sum + size, 0) <= LARGEST_NATIVE_VIDEOS &&
    appConfig.get('NIMBREL_EXTERNAL_BACKEND') !== true;
  return isTaken ? (model ?? undefined) : undefined;
}

/** Looks at the videos among the files of a message. */
export function nativeVideoModelOf(
  provider: string | null,
  model: string | null,
  files: readonly MessageAttachment[],
): string | undefined {
  const videos = files.flatMap(({ isVideo, source }) => (isVideo && source ? [source] : []));
  return nativeVideoModel(provider, model, videos);
}
