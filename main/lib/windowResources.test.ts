import { EventEmitter } from 'node:events';
import type { BrowserWindow } from 'electron';
import { expect, test, vi } from 'vitest';
import { releaseWithWindow } from './windowResources.ts';

test('all that a window owns is freed at its close, also behind a failure and after it', () => {
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  let isClosed = false;
  const window = Object.assign(new EventEmitter(), { isDestroyed: () => isClosed });
  const own = (release: () => void) => releaseWithWindow(window as BrowserWindow, release);
  const freed: string[] = [];
  own(() => freed.push('first'));
  own(() => {
    throw new Error('Cannot be freed');
  });
  own(() => freed.push('last'));
  expect(freed).toEqual([]);
  isClosed = true;
  window.emit('closed');
  own(() => freed.push('late'));
  expect(freed).toEqual(['first', 'last', 'late']);
});
