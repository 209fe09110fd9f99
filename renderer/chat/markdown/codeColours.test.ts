/*
 * Checks that answers arriving before a frame is drawn collapse into one call of show, with the
 * newest code.
 */
import { expect, test, vi } from 'vitest';
import { createColourClient } from './codeColours.ts';

test('code that grows in a hidden window is coloured once when the window is seen', () => {
  const frames: FrameRequestCallback[] = [];
  vi.stubGlobal('requestAnimationFrame', (draw: FrameRequestCallback) => frames.push(draw));
  class ColourWorker extends EventTarget {
    /**
     * Answers within the call itself, so each question is finished before the next is asked and
     * none is replaced while waiting.
     */
    postMessage({ code }: { code: string }): void {
      this.dispatchEvent(new MessageEvent('message', { data: [code] }));
    }
  }
  vi.stubGlobal('Worker', ColourWorker);
  const shown: string[] = [];
  const client = createColourClient(({ code }) => shown.push(code));
  for (const code of ['let', 'let a', 'let a = 1']) client.ask({ language: 'js', code });
  for (const draw of frames) draw(0);
  expect(shown).toEqual(['let a = 1']);
});
