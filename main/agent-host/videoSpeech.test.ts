/*
 * Runs the transcription against small shell scripts in the place of the recogniser. Each script
 * gets a temporary folder of its own, where it can leave the arguments and the sound it received
 * for the test to look at. The tests cover the WAV data handed over, the subtitles that come back,
 * the errors a caller sees and the limit on transcriptions at one time.
 */
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { transcribePcmLocally } from './videoSpeech.ts';

const testWithShell = test.skipIf(process.platform === 'win32');
const never = new AbortController().signal;
/**
 * Two samples lie outside the range from -1 to 1, to show that they are clipped.
 */
const sound = Float32Array.of(0, 0.5, 1.5, -1.5);

/** Plays the recogniser with a few lines of shell; answers its folder. */
function installRecogniser(script: string): string {
  const folder = mkdtempSync(join(tmpdir(), 'speech-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const program = join(folder, 'whisper-cli.exe');
  writeFileSync(program, `#!/bin/sh\n${script}\n`);
  chmodSync(program, 0o755);
  return folder;
}

testWithShell('the recogniser gets a sound file and answers subtitles', async () => {
  // The script runs with its own folder as working directory, so both files land beside it.
  const folder = installRecogniser(`
      printf '%s ' "$@" > arguments; cat > sound.wav
      printf '1\\n00:00:00,000 --> 00:00:01,000\\n你好\\n\\n'`);
  const text = await transcribePcmLocally(folder, sound, never);
  expect(text).toBe('1\n00:00:00,000 --> 00:00:01,000\n你好');
  expect(readFileSync(join(folder, 'arguments'), 'utf8')).toBe(
    `-m ${join(folder, 'model.bin')} -f - -l auto -np -t 3 -osrt -of - `,
  );
  const wav = readFileSync(join(folder, 'sound.wav'));
  expect(wav.subarray(0, 44).toString('hex')).toBe(
    // RIFF, 44, WAVEfmt, 16, PCM, one channel, 16,000 Hz, 32,000 bytes/s, 2 bytes, 16 bits, data, 8
    '524946462c00000057415645666d74201000000001000100803e0000007d0000020010006461746108000000',
  );
  // Samples of two bytes follow the 44 bytes of header; 1.5 and -1.5 end at the limits.
  expect([0, 2, 4, 6].map((at) => wav.readInt16LE(44 + at))).toEqual([0, 16_384, 32_767, -32_767]);
});

testWithShell('what fails ends in a plain sentence', async () => {
  const unavailable = '本地语音识别不可用';
  const unsupported = '视频音轨格式或时长不支持';
  // Reads all its input first, so that the exit code is what fails and not the writing of the
  // sound.
  const failing = installRecogniser('cat > /dev/null; exit 1');
  await expect(transcribePcmLocally(failing, sound, never)).rejects.toThrow(unavailable);
  await expect(transcribePcmLocally('/nowhere', sound, never)).rejects.toThrow(unavailable);
  // One character more than the 100,000 allowed, yet far below the 300,000 bytes at which the
  // output is cut off: the check of the text's length decides.
  const talkative = installRecogniser('cat > /dev/null; head -c 100001 /dev/zero');
  await expect(transcribePcmLocally(talkative, sound, never)).rejects.toThrow(unavailable);
  // Empty, no multiple of four bytes, and one sample above the limit of 19,264,000 bytes. The
  // different message shows that the program was not reached.
  for (const size of [0, 7, 19_264_004]) {
    const refused = transcribePcmLocally(failing, new Uint8Array(size), never);
    await expect(refused).rejects.toThrow(unsupported);
  }
});

testWithShell('a third transcription is refused, and a closed window ends its own', async () => {
  const folder = installRecogniser('exec sleep 60');
  const closing = new AbortController();
  const start = () => transcribePcmLocally(folder, sound, closing.signal);
  // Both calls raise the count of running jobs before their first await, so the next call is
  // refused at once.
  const running = Promise.allSettled([start(), start()]);
  await expect(transcribePcmLocally(folder, sound, never)).rejects.toThrow('本地转写繁忙');
  closing.abort();
  const ends = (await running).map((end) => end.status === 'rejected' && String(end.reason));
  expect(ends).toEqual(Array(2).fill('Error: 本地语音识别不可用'));
});
