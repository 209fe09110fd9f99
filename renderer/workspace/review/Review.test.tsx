/*
 * Runs the review screen in a browser against a fake folder listing and a made-up conversation.
 * The messages hold two rounds of edits, and each edit leaves the text "by" and its id in the
 * diff, so the tests can tell from the screen which change is shown. They cover the choice of
 * round, file and edit, the masking of paths, and when the project tree reads its folders.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import type { DesktopBridge } from '../../../shared/bridge.ts';
import { assistant, call, result, user } from '../../../tests/messages.ts';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import type { JsonObject } from '../../agent/message.ts';
import type { ReviewProps } from '../bodies.tsx';
import { Review } from './Review.tsx';

// The journeys see the real view; loading the editor would make these tests many times slower.
vi.mock('./Compare.tsx', () => ({ Compare: ({ diff }: { diff: string }) => <pre>{diff}</pre> }));

const open = vi.fn();
const composerList = vi.fn<DesktopBridge['composerList']>();
bridge.composerList = composerList;

beforeEach(() => {
  // This removes the listing's implementation as well, so it is set again before each test.
  vi.resetAllMocks();
  composerList.mockImplementation(async (root = '', parts, search) => {
    // Only this folder fails, and the root that lists it still works.
    if (parts[0] === 'locked') throw new Error('EACCES');
    // Any subfolder holds just b.py, so src/b.py exists in the tree.
    const names = parts.length > 0 ? ['b.py'] : ['locked', 'src', 'notes.md'];
    // A name without a dot counts as a folder.
    const entries = names
      .filter((name) => name.includes(search))
      .map((name) => ({ name, directory: !name.includes('.') }));
    return { root, entries, more: false };
  });
});

/**
 * A step is a call and its result under the same id.
 */
const tool = (id: string, name: string, args: JsonObject) => [
  assistant(call(id, name, args)),
  user(result(id)),
];
const edit = (id: string, path: string) =>
  tool(id, 'edit', { path, before: 'old', after: `by ${id}` });
/**
 * The second and third edits write one file's path in two ways, absolute and relative to /shop,
 * and must end up as one file with two changes.
 */
const messages = [
  user('一'),
  ...edit('first', 'a.py'),
  ...edit('second', '/shop/src/b.py'),
  ...edit('third', 'src/b.py'),
  user('二'),
  ...edit('fourth', 'token=abc/c.py'),
  ...tool('fifth', 'delete_file', { path: 'gone.py' }),
  ...edit('unknown', 'Main.kt'),
];

const review = (props: Partial<ReviewProps> = {}) => (
  <Review messages={messages} root="/shop" open={open} {...props} />
);
const changes = () => page.getByRole('region', { name: '代码变更' });
const project = () => page.getByRole('region', { name: '项目文件' });

async function choose(select: string, option: string): Promise<void> {
  await page.getByRole('combobox', { name: select }).click();
  await page.getByRole('option', { name: option }).click();
}

// Without a request the latest round opens. A request picks its round and the path picks the file,
// in whatever way it is written. An unknown path falls back to the round's first file, and a
// request that belongs to another file shows the newest edit of the one named.
test.each<[Partial<ReviewProps>, string]>([
  [{}, 'by fourth'],
  [{ request: 'second', path: '\\shop\\src\\b.py' }, 'by second'],
  [{ request: 'second', path: 'unknown.py' }, 'by first'],
  [{ request: 'first', path: './src/b.py' }, 'by third'],
  [{ request: 'fifth', path: 'gone.py' }, '删除 · 未记录可对比的代码'],
  [{ messages: [] }, '还没有记录到文件变更'],
])('opened for %j it shows "%s"', async (props, text) => {
  await renderScreen(review(props));
  await expect.element(changes()).toHaveTextContent(text);
});

test('a masked path opens its real file; one that is gone or of an unknown kind is not offered', async () => {
  await renderScreen(review());
  await expect.element(changes()).toHaveTextContent('gone.py+0 −0 *');
  // The locator must match a single button, which proves that neither gone.py nor Main.kt offers
  // one.
  await changes().getByRole('button', { name: /^打开/ }).click();
  expect(open.mock.calls).toEqual([['token=abc/c.py']]);
  // The whole markup is searched, so the secret may not hide in a title or label either.
  expect(document.body.innerHTML).not.toContain('abc');
});

test('what the user has chosen stays when a newer round comes', async () => {
  const screen = await renderScreen(review());
  await choose('选择变更轮次', '第 1 轮');
  await page.getByRole('region', { name: '已更改的文件' }).getByTitle('src/b.py').click();
  // Two edits that each replace one line add up to +2 −2, and the later one is shown first.
  await expect.element(changes()).toHaveTextContent(/b\.py\+2 −2.*by third/);
  await choose('选择本轮中的编辑', '第 1 次 · 编辑');
  // The new round must move neither the chosen round nor the chosen edit; only 最近一轮 follows it.
  await screen.rerender(review({ messages: [...messages, user('三'), ...edit('sixth', 'd.py')] }));
  await expect.element(changes()).toHaveTextContent('by second');
  await choose('选择变更轮次', '最近一轮');
  await expect.element(changes()).toHaveTextContent('by sixth');
});

test('the tree opens folders and files, and is filtered at its top only', async () => {
  await renderScreen(review());
  await project().getByTitle('locked').click();
  await expect.element(project()).toHaveTextContent('项目目录未授权或无法访问');
  // The same text filters the changed files, and none of them matches in the latest round.
  await page.getByRole('textbox', { name: '筛选文件' }).fill('src');
  await expect.element(changes()).toHaveTextContent('未找到匹配的文件');
  await project().getByTitle('src').click();
  // The name b.py does not contain the filter text, so it shows only because lower levels are
  // unfiltered.
  await project().getByTitle('src/b.py').click();
  expect([open.mock.calls, project().getByTitle('notes.md').query()]).toEqual([
    [['src/b.py']],
    null,
  ]);
});

test('the folder is read again after a step, but not while an answer arrives', async () => {
  const screen = await renderScreen(review());
  await expect.element(project()).toHaveTextContent('notes.md');
  await screen.rerender(review({ messages: [...messages, assistant('改好')] }));
  await project().getByTitle('src').click();
  await expect.element(project().getByTitle('src/b.py')).toBeVisible();
  // One call for the root and one for src; the assistant's text caused none.
  expect(composerList).toHaveBeenCalledTimes(2);
  composerList.mockResolvedValue({ root: '/shop', entries: [], more: false });
  // A finished tool call may have changed files, so the listing is read again and now comes back
  // empty.
  await screen.rerender(review({ messages: [...messages, ...tool('sixth', 'shell', {})] }));
  await expect.element(project()).toHaveTextContent('没有可显示的文件');
});
