/*
 * Checks two decisions about attached videos that need no decoding: how a stretch of video is
 * divided into frames, and whether a session's model gets the files themselves.
 */
import { expect, test, vi } from 'vitest';
import { planFrames } from './frameSheet.ts';

// The module below is loaded dynamically because static imports are evaluated before any statement
// here, and so before this stub is in place.
vi.stubGlobal('window', { appConfig: { get: () => undefined } });
const { nativeVideoModel } = await import('./videoFiles.ts');

// For 60 seconds the plan takes the smaller of 2 × 60 and 3 × √60 ≈ 23.2, rounded up to 24. With
// 72 wanted frames, 36 fit, so half of the 600 seconds is covered.
test.each([
  ['a short clip has two frames a second', 10, {}, { slots: 10, span: 10 }],
  ['a long one the more the longer it is', 60, {}, { slots: 24, span: 60 }],
  ['what does not fit is left for another sheet', 600, { count: 72 }, { span: 300, next: 300 }],
  ['a part can be looked at', 600, { start: 10, end: 12, count: 3 }, { start: 10, span: 2 }],
])('%s', (_rule, duration, options, plan) => {
  expect(planFrames(duration, options)).toMatchObject(plan);
});

test.each([{ start: 5, end: 5 }, { end: 11 }, { start: -1 }, { count: 0 }, { count: 1.5 }])(
  'frames cannot be had for %j',
  (options) => {
    expect(() => planFrames(10, options)).toThrow('请在视频时长内指定起止秒数，帧数须为正整数。');
  },
);

const video = (name: string, mebibytes: number) =>
  ({ name, size: mebibytes * 1024 * 1024 }) as File;
const two = [video('a.mp4', 20), video('b.MOV', 20)];

// The pair makes 40 MiB, below the limit of 47; a third file of 10 exceeds it.
test.each([
  ['custom_orvane_cloud', 'gemini-4-carbon', two, 'gemini-4-carbon'],
  ['custom_orvane_cloud_2', 'gemini-4-hydrogen-low', two, 'gemini-4-hydrogen-low'],
  ['custom_orvane_cloud', 'gemini-4-carbon', [...two, video('c.mp4', 10)], undefined],
  ['custom_orvane_cloud', 'gemini-4-carbon', [video('a.mkv', 1)], undefined],
  ['custom_orvane_cloud', 'gpt-7', two, undefined],
  ['custom_other', 'gemini-4-carbon', two, undefined],
])(
  '%s %s gets videos as they are only when it takes all of them',
  (provider, model, files, wanted) => {
    expect(nativeVideoModel(provider, model, files)).toBe(wanted);
  },
);
