/** Stands for whatever keeps a video from being decoded or drawn. */
export const unreadableVideo = () => new Error('无法读取视频画面，请尝试转为 H.264 编码的 MP4。');

/** Does `act` and waits for what it leads to. */
export async function waitForMediaEvent(
  media: HTMLMediaElement,
  event: string,
  signal: AbortSignal,
  act: () => void,
): Promise<void> {
  signal.throwIfAborted();
  const listening = new AbortController();
  const options = { signal: listening.signal };
  try {
    await new Promise<void>((resolve, reject) => {
      media.addEventListener(event, () => resolve(), options);
      media.addEventListener('error', () => reject(unreadableVideo()), options);
      signal.addEventListener('abort', () => reject(signal.reason), options);
      try {
        act();
      } catch {
        reject(unreadableVideo());
      }
    });
  } finally {
    listening.abort();
  }
}
