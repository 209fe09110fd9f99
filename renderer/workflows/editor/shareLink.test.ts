/*
 * Tests that ShareLink keeps to the latest recipe and reports waiting, failure and absence. Link
 * generation is replaced by promises that each test settles by hand, so answers can come late or
 * in the wrong order.
 */
import '../../../tests/window.ts';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { generateDeepLink } from '../../agent/recipes/recipe.ts';
import { ShareLink } from './shareLink.ts';

// With spy the module keeps its real exports, wrapped so that a test can replace one of them.
vi.mock(import('../../agent/recipes/recipe.ts'), { spy: true });

const copied: string[] = [];
/**
 * In the order of the calls: answers[0] belongs to the first recipe followed.
 */
const answers: PromiseWithResolvers<string>[] = [];
const titled = (title: string) => ({ title, description: 'x', prompt: 'x' });

beforeEach(() => {
  vi.stubGlobal('navigator', {
    clipboard: { writeText: async (text: string) => copied.push(text) },
  });
  vi.mocked(generateDeepLink).mockImplementation(() => {
    const answer = Promise.withResolvers<string>();
    answers.push(answer);
    return answer.promise;
  });
});
afterEach(() => {
  vi.useRealTimers();
  answers.length = 0;
});

test('a late link of an earlier text is neither shown nor copied', async () => {
  const link = new ShareLink();
  link.follow(titled('a'));
  link.follow(titled('ab'));
  const isCopied = link.copy();
  // The newer answer comes first, so the older one arriving after it would overwrite the link if
  // it were not dropped.
  answers[1]!.resolve('link of ab');
  answers[0]!.resolve('link of a');
  expect(await isCopied).toBe(true);
  expect([link.state.get(), copied]).toEqual([
    { kind: 'ready', link: 'link of ab' },
    ['link of ab'],
  ]);
});

test('a link that takes long or fails says so, and a recipe that is not complete has none', async () => {
  vi.useFakeTimers();
  vi.spyOn(console, 'error').mockReturnValue();
  const link = new ShareLink();
  link.follow(titled('a'));
  expect(link.state.get().kind).toBe('none');
  // 300 ms is past the 200 ms that ShareLink waits before it tells of the making.
  vi.advanceTimersByTime(300);
  expect(link.state.get().kind).toBe('making');
  answers[0]!.reject(new Error('no agent'));
  // Awaiting copy also lets the rejection be handled before the state is read.
  expect(await link.copy()).toBe(false);
  expect(link.state.get().kind).toBe('failed');
  link.follow(undefined);
  vi.advanceTimersByTime(300);
  expect(link.state.get().kind).toBe('none');
});
