/*
 * Checks how drafts become requests and which drafts are refused. `draftOf` supplies a nearly
 * complete draft with two accounts and one file, each test overrides what it is about, and a
 * mocked provider answers the product queries.
 */
import '../../../../tests/window.ts';
import { expect, test, vi } from 'vitest';
import type { MatrixWorkspaceSummary } from '../../../../shared/matrix.ts';
import { isComplete, newDraft, type PublishDraft, requestOf } from './publishDraft.ts';

/**
 * The ids are the indexes "0" and "1"; the provider mock below tells the accounts apart by them.
 */
const accounts = ['first', 'second'].map((username, index) => ({ authId: `${index}`, username }));
const file = (fileId: string) => ({ type: 2, fileId });
const info = { scope: 'user:1', boundCount: 2 } as MatrixWorkspaceSummary;

/** The first account sells the product "p", the second none. */
const provider = vi.fn(async (_operation: string, { authId }: { authId?: string }) => ({
  records: authId === '0' ? [{ productId: 'p' }] : [],
}));
const workspace = { info, provider: provider as never };

/**
 * The title is padded with spaces on purpose, so that a request built from it must trim.
 */
const draftOf = (kind: PublishDraft['kind'], more: Partial<PublishDraft>): PublishDraft => ({
  ...newDraft(kind),
  accounts,
  assets: [file('a')],
  title: ' 标题 ',
  ...more,
});

test('a traffic draft makes one task for each account and video, without what was not set', async () => {
  // The emoji is one visible character made of several code units. It begins after 59 characters
  // and does not fit within the limit of 60, so the cut has to drop it whole.
  const title = `${'长'.repeat(59)}👩‍💻${'长'.repeat(20)}`;
  const draft = draftOf('traffic', {
    assets: [file('a'), file('b')],
    title,
    mode: 2,
    flags: { precheck: 0, aigc: 1 },
    note: ' ',
  });
  const request = await requestOf(draft, workspace);
  // The full title goes into the tasks; only the request's own title is shortened. Mode 2 brings
  // no privacy level, and the blank note leaves no remark.
  const task = {
    videoSource: 1,
    authType: 2,
    videoTitle: title,
    postType: 2,
    precheck: 0,
    aigc: 1,
  };
  expect(request).toEqual({
    scope: 'user:1',
    operation: 'video_create',
    // An emoji is never cut in two.
    title: '长'.repeat(59),
    payload: {
      tasks: [
        { ...task, authId: '0', fileId: 'a' },
        { ...task, authId: '0', fileId: 'b' },
        { ...task, authId: '1', fileId: 'a' },
        { ...task, authId: '1', fileId: 'b' },
      ],
    },
  });
});

test('an image post carries the links of its mode, in the order ticked', async () => {
  // File "b" comes before "a", so sorted output would fail the expectations.
  const post = (more: Partial<PublishDraft>) =>
    draftOf('image', { accounts: accounts.slice(0, 1), assets: [file('b'), file('a')], ...more });
  const link = { productId: 'p', title: ' 锚点 ' };
  const imagesOf = async (draft: PublishDraft) => {
    const { payload } = await requestOf(draft, workspace);
    return 'images' in payload && payload.images;
  };
  const image = { imageSource: 1, productId: 'p', linkTitle: '锚点' };
  expect(await imagesOf(post({ links: { all: link } }))).toEqual([
    { ...image, fileId: 'b' },
    { ...image, fileId: 'a' },
  ]);
  expect(await imagesOf(post({ mode: 2 }))).toEqual([
    { imageSource: 1, fileId: 'b', shopGroupType: 1 },
    { imageSource: 1, fileId: 'a', shopGroupType: 1 },
  ]);
  // Mode 3 wants a link for each image, and one link cannot cover two.
  await expect(requestOf(post({ mode: 3, links: { Fb: link } }), workspace)).rejects.toThrow(
    '请填写商品 ID 和锚点标题。',
  );
});

test('what cannot be published is refused before it is filed', async () => {
  const past = draftOf('traffic', { schedule: '2020-01-01T08:00' });
  await expect(requestOf(past, workspace)).rejects.toThrow('请选择未来时间。');
  const links = { all: { productId: 'p', title: '锚点' } };
  // The first account passes because it sells "p"; the error must name the second.
  await expect(requestOf(draftOf('creator', { links }), workspace)).rejects.toThrow(
    '@second 未查到商品 p，请先同步商品。',
  );
  const files = (count: number) => Array.from({ length: count }, (_, index) => file(`${index}`));
  // With two accounts, 50 files make exactly the 100 allowed tasks and 51 make 102. An image post
  // of 36 exceeds its 35, and a title of spaces counts as empty.
  expect([
    isComplete(draftOf('traffic', { assets: files(50) })),
    isComplete(draftOf('traffic', { assets: files(51) })),
    isComplete(draftOf('image', { assets: files(36) })),
    isComplete(draftOf('traffic', { title: ' ' })),
  ]).toEqual([true, false, false, false]);
});
