/*
 * Checks when an attached video may be read and who may answer for it. Before each test one fake
 * page registers two videos, one to be read in pictures and one for a single model, with a reader
 * whose account number the tests can change. A read sends its job id to the page, and `answer`
 * replies to the latest id kept there, so a read has to be answered before the next one begins.
 * Clock and timers are faked, which lets hours pass at once.
 */
import { EventEmitter } from 'node:events';
import type { WebContents } from 'electron';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { VideoAttachmentReader } from './videoAttachments.ts';

const MINUTE = 60_000;
const lost = '视频附件失效，请重新添加。';
/**
 * Gives 36 characters that pass the pattern in `register`: 3 becomes
 * `00000000-0000-4000-8000-000000000003`.
 */
const idOf = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
const [plain, native] = [idOf(1), idOf(2)];

/** A page that keeps what it is asked. */
class Page extends EventEmitter {
  readonly jobs: string[] = [];
  isGone = false;
  isDestroyed = () => this.isGone;
  send = (_event: string, jobId: string) => void this.jobs.push(jobId);
  get contents(): WebContents {
    return this as unknown as WebContents;
  }
}

let revision: number;
let reader: VideoAttachmentReader;
let page: Page;
beforeEach(() => {
  vi.useFakeTimers();
  revision = 1;
  page = new Page();
  // The reader calls this function at each check, so raising `revision` in a test switches the
  // account for videos already registered.
  reader = new VideoAttachmentReader(() => revision);
  reader.register(page.contents, plain, undefined);
  reader.register(page.contents, native, 'gemini');
});
afterEach(() => void vi.useRealTimers());

/**
 * The job id comes from the shared `page` even with another `from`: then the id is right and only
 * the sender is wrong.
 */
const answer = (reply: object, from = page) =>
  reader.reply(from.contents, page.jobs.at(-1) ?? '', reply);
/**
 * Handles the rejection at once, so a read may fail before the test awaits it without counting as
 * unhandled.
 */
const told = (work: Promise<unknown>) => work.catch((error: Error) => error.message);

test('the window that has the video answers, and no other', async () => {
  const read = reader.read({ id: plain, mode: 'frames' });
  answer({ summary: 'forged' }, new Page());
  answer({ summary: '10 秒', sheet: 'data:image/jpeg;base64,AA', more: 1 });
  expect(await read).toEqual({ summary: '10 秒', sheet: 'data:image/jpeg;base64,AA' });

  const broken = told(reader.read({ id: plain }));
  answer({ error: '无法读取视频画面' });
  const whole = reader.read({ id: native, nativeModel: 'gemini' });
  answer({ data: 'data:video/mp4;base64,AA' });
  // The first two reads are answered, but their jobs leave the map only once awaited work goes on.
  // This one is therefore the third of three allowed.
  const picture = told(reader.read({ id: native, nativeModel: 'gemini' }));
  answer({ data: 'data:image/png;base64,AA' });
  expect([await broken, await whole, await picture]).toEqual([
    '无法读取视频画面',
    { data: 'data:video/mp4;base64,AA' },
    '无法读取原视频。',
  ]);
});

test.each<[string, () => Promise<unknown>]>([
  ['in pictures, though only a model may see it', () => reader.read({ id: native })],
  ['whole, though nobody may', () => reader.read({ id: plain, nativeModel: 'gemini' })],
  ['by another model', () => reader.read({ id: native, nativeModel: 'gpt' })],
  [
    'after two hours',
    () => {
      // 120 × 60,000 is 7,200,000 ms, the whole life of an attachment, which is refused from that
      // very moment.
      vi.advanceTimersByTime(120 * MINUTE);
      return reader.read({ id: plain });
    },
  ],
  [
    'for another account',
    () => {
      revision += 1;
      return reader.read({ id: plain });
    },
  ],
  [
    'of a closed window',
    () => {
      page.isGone = true;
      return reader.read({ id: plain });
    },
  ],
  [
    'behind 128 newer ones',
    () => {
      // These 127 join the two already there. The last would be the 129th, so the earliest,
      // `plain`, is dropped.
      for (let number = 3; number <= 129; number++) {
        reader.register(page.contents, idOf(number), undefined);
      }
      return reader.read({ id: plain });
    },
  ],
])('a video is not read %s', async (_case, read) => {
  expect(await told(read())).toBe(lost);
});

test('three are read at once, each for a limited time', async () => {
  const reads = [1, 2, 3].map(() => told(reader.read({ id: plain })));
  expect(await told(reader.read({ id: plain }))).toBe('正在处理其他视频，请稍后再试。');
  await vi.advanceTimersByTimeAsync(270_000);
  const late = '视频读取超时，请缩短时间范围。';
  expect(await Promise.all(reads)).toEqual([late, late, late]);
  const whole = told(reader.read({ id: native, nativeModel: 'gemini' }));
  await vi.advanceTimersByTimeAsync(28_000);
  expect(await whole).toBe(late);
});

test('nobody waits for a page that has been loaded anew, nor gets what another account asked', async () => {
  const left = told(reader.read({ id: plain }));
  page.emit('did-navigate');
  expect(await left).toBe('附件窗口不可用。');
  const switched = told(reader.read({ id: plain }));
  // The video was found under the old number, and only the check after the answer notices the
  // change.
  revision += 1;
  answer({ summary: 'private' });
  expect(await switched).toBe('账号已变化，请重新添加视频。');
});
