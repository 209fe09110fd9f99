/*
 * Drives the whole workspace in a browser against a played cloud, so the tests check what a user
 * sees and which requests go out. `playCloud` replaces the bridge's request function, answers the
 * summary and the labels itself and leaves the other operations to the test. Most scenarios
 * concern timing or loss: late answers, vanished pages, double clicks, failed reloads and drafts
 * that must outlive their form. Where a test asserts that something does not appear, it first
 * gives the late answer time to arrive.
 */
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import { appEvents, sendAppEvent } from '../../agent/appEvents.ts';
import { MatrixApp } from './MatrixApp.tsx';

/**
 * An open space in which publishing is possible: the button 新建发布 is enabled only when `boundCount`
 * is above 0.
 */
const summary = {
  scope: 'user:1',
  scopeName: '个人空间',
  configured: true,
  active: true,
  canManage: true,
  boundCount: 2,
  used: 0,
  limit: 5,
  capacity: 5,
  balance: 0,
  plans: [],
  orders: [],
  reviews: [],
};

/**
 * `op` names the kind of request; `operation` is a finer name that only some requests carry, such
 * as `labels` or `assets`.
 */
interface Asked {
  op: string;
  operation?: string;
  payload?: { username?: string; pageNum?: number };
}

/** Answers the operations of the space; `answer` may hold one back or refuse it. */
function playCloud(answer: (asked: Asked) => unknown, labels: object[] = []) {
  // The summary and the labels never reach `answer`. A promise returned by `answer` is awaited, so
  // the test decides when that reply arrives; an error thrown there rejects the request.
  const ask = vi.fn(async (_area: string, _operation: string, parameters: object) => {
    const asked = parameters as Asked;
    if (asked.op === 'summary') return { result: summary };
    if (asked.operation === 'labels') return { result: labels };
    return { result: await answer(asked) };
  });
  bridge.orvaneWorkbenchRequest = ask as never;
  return ask;
}

/**
 * `pages` stays 3 however few names are given, so a list with one account still has a next page.
 */
const accounts = (...names: string[]) => ({
  records: names.map((username) => ({ authId: username, username, quotaStatus: 1 })),
  pages: 3,
  total: 41,
});
const button = (name: string) => page.getByRole('button', { name, exact: true });

test('a new search begins on the first page, and the old one’s late answer is not shown', async () => {
  // Settled by hand further down, which puts the answer for `a` behind the one for `ab`.
  const late = Promise.withResolvers<unknown>();
  const cloud = playCloud(({ payload }) => {
    if (payload?.username === 'a') return late.promise;
    return accounts(`${payload?.username ?? 'all'}-${payload?.pageNum}`);
  });
  await renderScreen(<MatrixApp account="lin" onClose={() => {}} />);
  await button('下一页').click();
  await expect.element(page.getByText('@all-2')).toBeVisible();
  const search = page.getByRole('textbox', { name: '搜索用户名或备注' });
  await search.fill('a');
  // Waits until the request for `a` is really out. If `ab` were typed sooner, there might be no
  // older request to overtake.
  await expect
    .poll(() => cloud.mock.lastCall?.[2])
    .toMatchObject({ payload: { username: 'a', pageNum: 1 } });
  await search.fill('ab');
  await expect.element(page.getByText('@ab-1')).toBeVisible();
  late.resolve(accounts('late'));
  // An absence is confirmed at once if nothing has been rendered yet, so the late answer gets 50
  // ms to do its harm.
  await new Promise((resolve) => setTimeout(resolve, 50));
  await expect.element(page.getByText('@late')).not.toBeInTheDocument();
  await expect.element(page.getByText('@ab-1')).toBeVisible();
});

test('a list whose last page has gone shows the one before it', async () => {
  // Read anew for every answer, and placed after the spread so that it replaces the 3 from
  // `accounts`.
  let pages = 3;
  playCloud(({ payload }) => ({ ...accounts(`page-${payload?.pageNum}`), pages }));
  await renderScreen(<MatrixApp account="lin" onClose={() => {}} />);
  await button('下一页').click();
  await expect.element(page.getByText('@page-2')).toBeVisible();
  await button('下一页').click();
  await expect.element(page.getByText('@page-3')).toBeVisible();
  // The user stands on page 3 when the list shrinks to 2. The reload has to notice this and end on
  // page 2, shown as `2 / 2`.
  pages = 2;
  await button('重新加载').click();
  await expect.element(page.getByText('@page-2')).toBeVisible();
  await expect.element(page.getByText('2 / 2')).toBeVisible();
});

test('a code that is no picture is refused, and a double click asks for one', async () => {
  // The code arrives as a web address instead of image data, and the panel must show an alert
  // rather than load it.
  const cloud = playCloud(({ op }) =>
    op === 'qr' ? { qr: 'https://example.com/qr.png', expiresAt: 9_999_999_999 } : accounts('one'),
  );
  await renderScreen(<MatrixApp account="lin" onClose={() => {}} />);
  await userEvent.dblClick(button('扫码授权'));
  await expect.element(page.getByRole('alert')).toHaveTextContent('授权二维码格式异常');
  await expect.element(page.getByRole('img', { name: '授权二维码' })).not.toBeInTheDocument();
  // Lists pass through the same mock, so the calls are narrowed to `qr` before they are counted.
  const asked = cloud.mock.calls.filter(([, , data]) => (data as Asked).op === 'qr');
  expect(asked).toHaveLength(1);
});

test('a failed reload takes the form away, and the next one brings it back as it was', async () => {
  const cloud = playCloud(() => accounts('one'));
  await renderScreen(<MatrixApp account="lin" onClose={() => {}} />);
  await button('新建发布').click();
  const title = page.getByLabelText('作品标题与话题');
  await title.fill('晨间桌面');
  // Applies to the very next request, whichever it is, so it is set directly before the click that
  // reloads the summary. The retry after it gets the normal answer again.
  cloud.mockResolvedValueOnce({ error: '连接失败' } as never);
  await button('刷新工作区').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('连接失败');
  // The form is hidden, not discarded; the title found again after the retry shows that its
  // content was kept.
  await expect.element(title).not.toBeVisible();
  await button('重试').click();
  await expect.element(title).toBeVisible();
  await expect.element(title).toHaveValue('晨间桌面');
});

test('a half-written request survives a look at the products', async () => {
  playCloud(() => accounts('one'));
  await renderScreen(<MatrixApp account="lin" onClose={() => {}} />);
  await button('新建发布').click();
  // Switches the kind of post as well. The field 商品 ID at the end shows that this choice came back
  // together with the title.
  await button('带货视频').click();
  await page.getByLabelText('作品标题与话题').fill('晨间桌面');
  await button('商品中心').click();
  await expect.element(page.getByText('请先选择达人账号，再查看和同步商品。')).toBeVisible();
  await button('新建发布').click();
  await expect.element(page.getByLabelText('作品标题与话题')).toHaveValue('晨间桌面');
  await expect.element(page.getByRole('textbox', { name: '商品 ID' })).toBeVisible();
});

test('a half-written request waits for its space while the user looks elsewhere', async () => {
  // Takes the inner function out of the mock, so that the wrapper below can change the summary's
  // scope and pass everything else on.
  const ask = playCloud(() => accounts('one')).getMockImplementation()!;
  let scope = 'user:1';
  bridge.orvaneWorkbenchRequest = (async (area: string, operation: string, asked: Asked) =>
    asked.op === 'summary'
      ? { result: { ...summary, scope } }
      : ask(area, operation, asked)) as never;
  const title = page.getByLabelText('作品标题与话题');
  const open = async () => {
    // Drafts are kept by account and scope and outlive the component. Another account name keeps
    // this one apart from those the tests with `lin` write for `user:1`.
    const screen = await renderScreen(<MatrixApp account="wang" onClose={() => {}} />);
    await button('新建发布').click();
    return screen;
  };
  const screen = await open();
  await title.fill('晨间桌面');
  // The event makes the workspace read its summary again. It now finds `team:2`, whose draft is
  // empty, so the title must not carry over.
  scope = 'team:2';
  sendAppEvent(appEvents.BILLING_CHANGED);
  await expect.element(title).toHaveValue('');
  scope = 'user:1';
  // Unmounting shows that the draft of `user:1` lives outside the component: the newly mounted
  // form finds it by account and scope alone.
  await screen.unmount();
  await open();
  await expect.element(title).toHaveValue('晨间桌面');
});

test('behind a long list, what came of the chosen videos is one press away', async () => {
  // The small viewport and the 20 videos push the figures below the visible part, which the check
  // before the press confirms.
  await page.viewport(410, 640);
  const records = Array.from({ length: 20 }, (_, index) => ({ type: 2, fileId: String(index) }));
  playCloud(({ operation }) => {
    // This operation answers with a bare array rather than a page. Its `assetId` of `3` matches
    // the `fileId` of the video ticked below.
    if (operation === 'asset_status') return [{ assetId: '3', sourceType: 2, postStatus: 1 }];
    return operation === 'assets' ? { records, pages: 1, total: 20 } : accounts('one');
  });
  await renderScreen(
    <div style={{ height: 640 }}>
      <MatrixApp account="lin" onClose={() => {}} />
    </div>,
  );
  await button('效果复盘').click();
  await page.getByRole('checkbox', { name: '上传 3', exact: true }).click();
  const figures = page.getByRole('heading', { name: '上传 · 3' });
  await expect.element(figures).not.toBeInViewport();
  await button('查看表现').click();
  await expect.element(figures).toBeInViewport();
});

test('a new folder is named at once, and a half-written name survives a look at the list', async () => {
  playCloud(({ operation }) =>
    operation === 'assets' ? { records: [], pages: 1, total: 0 } : accounts('one'),
  );
  await renderScreen(<MatrixApp account="lin" onClose={() => {}} />);
  await button('素材库').click();
  await button('新建文件夹').click();
  // The field is never clicked, so the keys arrive only if opening the form gives it the focus. On
  // the second opening ` 2027` must follow `summer` rather than replace it, so the old text may
  // not be selected.
  await userEvent.keyboard('summer');
  await button('收起新建').click();
  await button('新建文件夹').click();
  await userEvent.keyboard(' 2027');
  await expect.element(page.getByLabelText('文件夹名称')).toHaveValue('summer 2027');
});

test('a video is looked at in the browser without being chosen', async () => {
  const open = vi.fn(async () => 'opened' as const);
  bridge.openExternal = open;
  const videoUrl = 'https://files.example.com/7.mp4';
  const records = [
    { type: 2, fileId: '7', videoUrl },
    { type: 2, fileId: '8', videoUrl: 'http://files.example.com/8.mp4' },
  ];
  playCloud(({ operation }) =>
    operation === 'assets' ? { records, pages: 1, total: 2 } : accounts('one'),
  );
  await renderScreen(<MatrixApp account="lin" onClose={() => {}} />);
  await button('素材库').click();
  await button('播放 上传 7').click();
  // Compares the full list of calls, so a second opening or an extra argument would fail as well.
  expect(open.mock.calls).toEqual([[videoUrl]]);
  await expect.element(page.getByRole('checkbox', { name: '上传 7' })).not.toBeChecked();
  await expect.element(button('播放 上传 8')).not.toBeInTheDocument();
});

test('a chosen label leaves the search readable, and its name is there to be typed over', async () => {
  await page.viewport(346, 640);
  playCloud(() => accounts('one'), [{ labelId: '1', labelName: '新品', authCount: 1 }]);
  await renderScreen(<MatrixApp account="lin" onClose={() => {}} />);
  await button('标签').click();
  await button('新品 · 1').click();
  await expect.element(button('标签：新品')).toBeVisible();
  const search = page.getByRole('textbox', { name: '搜索用户名或备注' });
  // Measured once, without retrying, and so only after the chosen label is visible and takes up
  // its room.
  expect(search.element().clientWidth).toBeGreaterThan(120);
  await button('重命名当前标签').click();
  const name = page.getByLabelText('标签名称');
  await expect.element(name).toHaveFocus();
  await expect.element(name).toHaveValue('新品');
});
