/*
 * Makes a browser hear recorded phrases: they are joined into one WAV file, and a small shell
 * script starts Chromium with that file as its fake microphone. The caller launches the script as
 * its browser and calls `remove` afterwards, which deletes the folder holding both.
 */
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { decodeWav, encodeWav, SPEECH_RATE } from '../../shared/wav.ts';

const PAUSE_S = 1.2;
const words = join(import.meta.dirname, '..', 'fixtures', 'speech');

/** The recording of some words, which a speech synthesiser has spoken. */
export const recordingOf = (text: string): Buffer =>
  readFileSync(join(words, `${text.replaceAll(' ', '-')}.wav`));

/** A Chromium whose microphone hears these words with a pause behind each, then silence or more. */
export function speakInto(
  texts: readonly string[],
  { repeats = false } = {},
): { program: string; remove: () => void } {
  const folder = mkdtempSync(join(tmpdir(), 'microphone-'));
  // A new Float32Array is all zeros, which is silence.
  const pause = new Float32Array(PAUSE_S * SPEECH_RATE);
  const sounds = texts.flatMap((text) => [decodeWav(recordingOf(text))!, pause]);
  const sound = Float32Array.from([pause, ...sounds].flatMap((part) => [...part]));
  const file = join(folder, 'microphone.wav');
  writeFileSync(file, encodeWav(sound));
  const program = join(folder, 'chromium');
  const chromium = process.env['CHROMIUM'] ?? 'chromium';
  // With `%noloop` Chromium plays the file once; without it the file starts over.
  const played = `--use-file-for-fake-audio-capture=${file}${repeats ? '' : '%noloop'}`;
  const switches = `--use-fake-device-for-media-stream "${played}"`;
  // `"$@"` hands on the launcher's own arguments, and `exec` lets Chromium take the shell's
  // process.
  writeFileSync(program, `#!/bin/sh\nexec "${chromium}" "$@" ${switches}\n`);
  chmodSync(program, 0o755);
  return { program, remove: () => rmSync(folder, { recursive: true, force: true }) };
}
