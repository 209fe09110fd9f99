/*
 * Decodes the sound of a video into mono samples and hands them to the desktop side for
 * transcription. One time limit spans both steps. Only the caller's abort rejects; other failures
 * come back as a status with an empty transcript, so the pictures can still be used.
 */
import { desktopBridge } from '../../agent/bridge.ts';

const SAMPLES_PER_SECOND = 16_000;
export const LONGEST_SPEECH_SECONDS = 300;
const SPEECH_LIMIT_MS = 200_000;
const LONGEST_TRANSCRIPT = 6_000;
/** Below this everything is noise. */
const SILENCE = 0.001;

export interface VideoSpeech {
  readonly status: string;
  /** Subtitles; empty when there are none. */
  readonly transcript: string;
}

async function decodeAudioMono16k(file: File, signal: AbortSignal): Promise<Float32Array> {
  const bytes = await file.arrayBuffer();
  signal.throwIfAborted();
  // Decoding resamples to the rate of the context, which is why one is made just for this. Its
  // length of one frame does not limit the decoded audio.
  const decoded = await new OfflineAudioContext(1, 1, SAMPLES_PER_SECOND).decodeAudioData(bytes);
  signal.throwIfAborted();
  const length = Math.min(decoded.length, LONGEST_SPEECH_SECONDS * SAMPLES_PER_SECOND);
  // The slice is a copy, so mixing the other channels in leaves the decoded buffer as it was.
  const samples = decoded.getChannelData(0).slice(0, length);
  for (let channel = 1; channel < decoded.numberOfChannels; channel++) {
    const other = decoded.getChannelData(channel);
    for (let index = 0; index < length; index++) samples[index]! += other[index]!;
  }
  // The mean keeps the mix in range: two channels at 0.8 add up to 1.6 and come back to 0.8.
  if (decoded.numberOfChannels > 1) {
    for (let index = 0; index < length; index++) samples[index]! /= decoded.numberOfChannels;
  }
  return samples;
}

/** What is said in a video, as far as this computer can tell. Its failures are a status, too. */
export async function transcribeVideoSpeech(
  file: File,
  stopped: AbortSignal,
): Promise<VideoSpeech> {
  const limit = AbortSignal.timeout(SPEECH_LIMIT_MS);
  const signal = AbortSignal.any([stopped, limit]);
  const without = (reason: string) => ({ status: `${reason}，仅分析画面`, transcript: '' });
  // Names the stage that is under way, for the catch to report; it changes once decoding has
  // succeeded.
  let problem = '无音轨或音频无法解码';
  try {
    const samples = await unlessAborted(decodeAudioMono16k(file, signal), signal);
    // This also holds for a track without samples, which therefore counts as silent.
    if (samples.every((sample) => Math.abs(sample) <= SILENCE)) return without('音轨静音');
    problem = '本地语音转写失败';
    const answer = await unlessAborted(desktopBridge.transcribeVideo(samples), signal);
    const text = answer.trim();
    if (!text) return without('未识别到语音');
    const isLong = text.length > LONGEST_TRANSCRIPT;
    const status = isLong ? '已转写语音，台词已截断' : '已转写语音';
    return { status, transcript: text.slice(0, LONGEST_TRANSCRIPT) };
  } catch {
    stopped.throwIfAborted();
    return without(limit.aborted ? '音频处理超时' : problem);
  }
}

/**
 * Ends the waiting, not the work: neither decoding nor the bridge call is given the signal to
 * stop.
 */
function unlessAborted<Result>(work: Promise<Result>, signal: AbortSignal): Promise<Result> {
  return new Promise((resolve, reject) => {
    const abort = () => reject(signal.reason);
    signal.addEventListener('abort', abort, { once: true });
    work.then(resolve, reject).finally(() => signal.removeEventListener('abort', abort));
  });
}
