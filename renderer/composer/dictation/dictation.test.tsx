/*
 * Checks the race between a slow microphone request and a user who stops before it is answered.
 */
import { expect, test, vi } from 'vitest';
import { Dictation } from './dictation.ts';

test('a microphone that opens after the user has stopped is closed at once', async () => {
  const context = new AudioContext();
  const { stream } = context.createMediaStreamDestination();
  // Answered by hand, so that the stop falls between the request and the stream.
  const asked = Promise.withResolvers<MediaStream>();
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockReturnValue(asked.promise);
  const dictation = new Dictation();
  const onError = vi.fn();
  // One spy for both callbacks: the last check rules out texts as well as errors.
  dictation.serve({ onTranscription: onError, onError });
  const started = dictation.start('openai', '');
  expect(dictation.microphone.get()).toBe('starting');
  dictation.stop();
  asked.resolve(stream);
  await started;
  expect(stream.getTracks().map((track) => track.readyState)).toEqual(['ended']);
  expect(dictation.microphone.get()).toBe('closed');
  expect(onError).not.toHaveBeenCalled();
});
