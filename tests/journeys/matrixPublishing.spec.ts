/*
 * Follows videos through the matrix workspace, from upload and filing to approval, the calendar
 * and rejection. The tests share one application, one window and one panel, all made once in
 * beforeAll, so each starts on the tab where the one before it stopped. The cloud takes its time
 * from a clock that the tests can move forward. The last test files its request through the
 * desktop bridge rather than the form, to bring in data of the wrong shape.
 */
import { expect, type Locator, type Page, test } from '@playwright/test';
import { type Application, signIn, startApplication } from './application.ts';
import { chooseVideo, openMatrix, openMatrixTab } from './matrixWorkspace.ts';

// Keeps the tests in order in one worker, which the shared window needs. Unlike serial mode, a
// failure does not skip the tests after it.
test.describe.configure({ mode: 'default' });

let application: Application;
let page: Page;
let dock: Locator;
const clock = { ahead: 0 };

test.beforeAll(async () => {
  // The cloud calls this function each time it needs the time, so raising `ahead` later takes
  // effect at once.
  application = await startApplication({ cloud: { now: () => Date.now() + clock.ahead } });
  page = application.page;
  await page.setViewportSize({ width: 1280, height: 800 });
  await signIn(application, page);
  dock = await openMatrix(page);
});
test.afterAll(() => application.stop());

const requests = (title: string) => dock.getByRole('listitem').filter({ hasText: title });

/**
 * The dialog is looked up on the page, not in the panel, which also keeps its button apart from
 * one with a similar name there.
 */
const confirm = (name: string) => page.getByRole('dialog').getByRole('button', { name }).click();

test('25 MiB go up in three parts, while the progress is shown', async () => {
  await openMatrixTab(dock, '素材库');
  await dock.getByRole('button', { name: '上传素材' }).click();
  await chooseVideo(dock, 25);
  // Not awaited here: the promise settles only when the upload is over, and the click that starts
  // the upload comes below. Awaiting it at once would hang.
  const steps = page.evaluate(() => {
    const seen = new Set<string>();
    // True also after a failure: the picture of the page then says why.
    const isDone = () =>
      document.body.textContent.includes('上传登记完成') ||
      document.querySelector('aside [role="alert"]') !== null;
    return new Promise<string[]>((resolve) => {
      // A small part may have gone before the next frame is drawn.
      const changes = new MutationObserver(() => {
        const step = /素材上传中 \d \/ \d/.exec(document.body.textContent)?.[0];
        // The set keeps each step once, in the order of first sight, however many changes the page
        // makes during it.
        if (step) seen.add(step);
        if (!isDone()) return;
        changes.disconnect();
        resolve([...seen]);
      });
      // characterData is needed because a counter may change inside an existing text node, which
      // adds or removes no child.
      changes.observe(document.body, { childList: true, characterData: true, subtree: true });
    });
  });
  await dock.getByRole('button', { name: '上传素材' }).click();
  expect(await steps).toEqual(['素材上传中 1 / 3', '素材上传中 2 / 3', '素材上传中 3 / 3']);
  await expect(dock.getByText('共 26 条')).toBeVisible();
});

test('a request for two accounts is filed once though its answer is lost, approved, and one of its tasks stopped', async () => {
  await dock.getByRole('button', { name: '新建发布' }).click();
  for (const name of ['@demo.clips.one', '@demo.clips.two']) {
    await dock.getByRole('combobox', { name: '选择发布账号' }).click();
    await page.getByRole('option', { name }).click();
  }
  await dock.getByRole('checkbox', { name: /^上传/ }).first().check();
  await dock.getByRole('textbox', { name: '作品标题与话题' }).fill('示例 · 晨间桌面');
  // Every account gets every video, so two accounts and one video make two tasks.
  await expect(dock.getByText('2 个账号 × 1 条视频，共 2 个任务')).toBeVisible();
  // A Chinese date begins with the year, whatever language the system has.
  const schedule = dock.getByLabel('排期');
  await schedule.focus();
  // Read as year 2099, month 12, day 31, 23:59. The field is emptied again after the check, so the
  // request is filed without a schedule.
  await page.keyboard.type('209912312359');
  await expect(schedule).toHaveValue('2099-12-31T23:59');
  await schedule.fill('');
  const submit = dock.getByRole('button', { name: '提交审核' });
  application.cloud.disturbNext({ area: 'cloud', action: 'matrix' }, { loseAnswer: true });
  await submit.click();
  await expect(dock.getByRole('alert')).toBeVisible();
  // The first answer was lost after the click, so the user files again. A single entry in the list
  // shows that the repeat was recognised as the same request.
  await submit.click();
  const request = requests('示例 · 晨间桌面');
  await expect(request).toHaveCount(1);

  await request.getByRole('button', { name: /^查看内容/ }).click();
  await expect(request.getByText('流量账号 @demo.clips.one（720001）')).toBeVisible();
  await request.getByRole('button', { name: '批准并交付渠道' }).click();
  await confirm('批准并交付');
  await expect(request.getByText('已交付渠道')).toBeVisible();

  await openMatrixTab(dock, '发布日历');
  const tasks = requests('示例 · 晨间桌面');
  await expect(tasks.getByText('已提交')).toHaveCount(2);
  // Twenty seconds pass for the cloud without any waiting, and the reload then shows both tasks
  // one stage further.
  clock.ahead += 20_000;
  await dock.getByRole('button', { name: '重新加载' }).click();
  await expect(tasks.getByText('等待预检')).toHaveCount(2);
  await tasks.first().getByRole('button', { name: '终止任务' }).click();
  await confirm('终止任务');
  // Only the first task was stopped, so exactly one may show the end state.
  await expect(tasks.getByText('失败或终止')).toHaveCount(1);
});

test('a request that an agent has filled with nonsense opens and can be rejected', async () => {
  await page.evaluate(async () => {
    const ask = (data: object) =>
      window.desktopBridge.orvaneWorkbenchRequest('cloud', 'matrix', data, 'demo');
    // A filing must name the scope it is meant for, and the summary supplies it.
    const { scope } = (await ask({ op: 'summary' })).result as { scope: string };
    const filing = {
      op: 'submit',
      scope,
      operation: 'video_create',
      title: '智能体 · 视频发布申请',
    };
    // One task is null, one title is an object instead of text, and the images are a number
    // instead of a list. Opening the request must cope with all three.
    const payload = { tasks: [null, { videoTitle: { text: '标题' }, images: 3 }] };
    await ask({ ...filing, payload, requestId: crypto.randomUUID() });
  });
  await openMatrixTab(dock, '发布审核');
  const request = requests('智能体 · 视频发布申请');
  await request.getByRole('button', { name: /^查看内容/ }).click();
  await request.getByText('查看全部发布参数').click();
  await expect(request.getByText('"text": "标题"')).toBeVisible();
  await request.getByRole('button', { name: '驳回' }).click();
  await confirm('驳回申请');
  await expect(request.getByText('已驳回')).toBeVisible();
});
