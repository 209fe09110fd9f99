/*
 * Feeds Utterances made-up sound frame by frame and checks where it cuts. hear() turns the found
 * sounds back into milliseconds, so the expected lengths can be read against the parts that went
 * in.
 */
import { expect, test } from 'vitest';
import { SPEECH_RATE } from '../../../shared/wav.ts';
import { Utterances } from './utterances.ts';

const FRAME_MS = 8;

/** Milliseconds of speech and of silence in turns, as the microphone hands them over. */
function hear(utterances: Utterances, ...parts: number[]): number[] {
  const found = parts.flatMap((ms, index) =>
    Array.from({ length: ms / FRAME_MS }, () => {
      const frame = new Float32Array((SPEECH_RATE * FRAME_MS) / 1_000);
      return utterances.add(index % 2 === 0 ? frame.fill(0.1) : frame);
    }),
  );
  return found.flatMap((sound) => (sound ? [(sound.length * 1_000) / SPEECH_RATE] : []));
}

// The silence must exceed 800 ms, so the 101st quiet frame closes: 304 ms of speech come out as
// 304 + 808 = 1112 ms. The quiet frames after that are dropped.
test.each([
  ['a click', [96, 1_200], []],
  ['a word', [304, 1_200], [304 + 808]],
  ['a word with a short pause in it', [160, 400, 160, 1_200], [720 + 808]],
  ['two words', [304, 1_200, 400, 1_200], [304 + 808, 400 + 808]],
  ['speech that goes on', [4_000, 400], []],
])('%s is cut where a silence ends it', (_, parts, utterances) => {
  expect(hear(new Utterances(), ...parts)).toEqual(utterances);
});

test('what has begun can be taken; silence is nothing', () => {
  const utterances = new Utterances();
  hear(utterances, 80);
  expect(utterances.take()).toHaveLength((80 * SPEECH_RATE) / 1_000);
  // The empty first part makes the 800 ms a silent turn.
  hear(utterances, 0, 800);
  expect(utterances.take()).toBeUndefined();
});
