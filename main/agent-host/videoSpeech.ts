import { join } from 'node:path';
import { app } from 'electron';
import { encodeWav } from '../../shared/wav.ts';
import type { SomeOperations } from '../bridge/serve.ts';
import { runProcess } from '../lib/childProcesses.ts';
import { findInSource } from '../lib/sourceFolder.ts';
import { releaseWithWindow } from '../lib/windowResources.ts';

/** 301 seconds of samples. */
const MAX_SOUND_BYTES = 19_264_000;
const MAX_JOBS = 2;
const JOB_LIMIT_MS = 180_000;
const MAX_TEXT_LENGTH = 100_000;
/** No character takes more bytes in UTF-8 for each unit of a text's length. */
const BYTES_PER_UNIT = 3;

const UNAVAILABLE = '本地语音识别不可用';

let speechJobsRunning = 0;

function speechDirectory(): string {
  return app.isPackaged
    ? join(process.resourcesPath, 'speech')
    : findInSource('out-atomic', 'speech');
}

/** A sound file from the samples of a page: 32-bit numbers, one channel at 16,000 Hz. */
export function pcmToWav(sound: unknown): Uint8Array {
  const length = ArrayBuffer.isView(sound) ? sound.byteLength : 0;
  if (!ArrayBuffer.isView(sound) || !length || length % 4 !== 0 || length > MAX_SOUND_BYTES) {
    throw new Error('视频音轨格式或时长不支持');
  }
  const bytes = new Uint8Array(sound.buffer, sound.byteOffset, length);
  // A view may begin between two samples of its buffer.
  return encodeWav(new Float32Array(bytes.slice().buffer));
}

/** The spoken words as subtitles, found by the program in `directory`. Nothing leaves the computer. */
export async function transcribePcmLocally(
  directory: string,
  sound: unknown,
  signal: AbortSignal,
): Promise<string> {
  if (speechJobsRunning >= MAX_JOBS) throw new Error('本地转写繁忙');
  const input = pcmToWav(sound);
  speechJobsRunning += 1;
  try {
    const model = join(directory, 'model.bin');
    const { stdout } = await runProcess(
      join(directory, 'whisper-cli.exe'),
      ['-m', model, '-f', '-', '-l', 'auto', '-np', '-t', '3', '-osrt', '-of', '-'],
      {
        cwd: directory,
        input,
        signal,
        timeoutMs: JOB_LIMIT_MS,
        maxOutputBytes: MAX_TEXT_LENGTH * BYTES_PER_UNIT,
      },
    );
    if (stdout.length > MAX_TEXT_LENGTH) throw new Error('The recogniser wrote too much.');
    return stdout.trim();
  } catch (cause) {
    throw new Error(UNAVAILABLE, { cause });
  } finally {
    speechJobsRunning -= 1;
  }
}

export const videoSpeechHandlers = {
  transcribeVideo({ window }, samples) {
    const closing = new AbortController();
    releaseWithWindow(window, () => closing.abort());
    return transcribePcmLocally(speechDirectory(), samples, closing.signal);
  },
} satisfies SomeOperations;
