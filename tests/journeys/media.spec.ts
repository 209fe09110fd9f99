/*
 * Checks that media which cost money are made only after the user agrees, and with the terms the
 * user has seen. Pictures are ordered through the desktop bridge and charged by the demo cloud;
 * portraits are ordered by a tool call in the chat and go to a double of Sorvel. The application
 * reaches that double through an origin map, so the double is started first. In both cases the
 * request stays open while the test works the windows and boxes that ask for consent.
 */
import { expect, type Page, test } from '@playwright/test';
import { originMapOf, type RunningDouble, startDouble } from '../../standins/services/services.ts';
import { createSorvel, type SorvelDouble } from '../../standins/services/sorvel/sorvel.ts';
import { type Application, send, signIn, startApplication } from './application.ts';

let application: Application;
let page: Page;
let sorvel: RunningDouble<SorvelDouble>;

test.beforeEach(async () => {
  sorvel = await startDouble(createSorvel());
  application = await startApplication({ env: { ORVANE_ORIGIN_MAP: originMapOf([sorvel]) } });
  page = application.page;
  await signIn(application, page);
});
test.afterEach(async () => {
  await Promise.all([application.stop(), sorvel.stop()]);
});

/** Windows may ask this, but no screen does so yet. */
const ask = (operation: string, payload: object) =>
  page.evaluate(
    ([name, given]) =>
      window.desktopBridge.orvaneWorkbenchRequest('media', name, { ...given }, 'demo'),
    [operation, payload] as const,
  );
/**
 * The question may come as either kind of dialog, so both roles are accepted and the title
 * decides.
 */
const box = (title: string) =>
  page.getByRole('alertdialog').or(page.getByRole('dialog')).filter({ hasText: title });
const press = (title: string, name: string) =>
  box(title).getByRole('button', { name, exact: true }).click();

test('a picture of the cloud costs points once, and only after consent', async () => {
  const { state } = application.cloud;
  const account = state.findAccount('demo')!;
  // Counts anew at each call, so it can be compared before and after an order.
  const charges = () =>
    state.usageOf(account).filter(({ model_name }) => model_name === 'demo-image').length;
  const order = { provider: 'orvane', kind: 'image', model: 'demo-image', prompt: '山间小屋' };
  const generate = () => ask('generate', { ...order, aspectRatio: '16:9', quality: 'low' });

  // Not awaited yet: the order is answered only once the box has been dealt with, and the test has
  // to do that itself.
  const cancelled = generate();
  await expect(box('Orvane · 图片生成')).toContainText('扣费账户：个人积分');
  await press('Orvane · 图片生成', '取消');
  // Refusing gives an error that says nothing was submitted, and no charge is booked.
  expect([await cancelled, charges()]).toEqual([{ error: '已取消，未提交图片生成。' }, 0]);

  const before = account.quota;
  const made = generate();
  await press('Orvane · 图片生成', '确认生成');
  const url = expect.stringMatching(/^data:image\/png;base64,/);
  expect(await made).toEqual({ result: { status: 'done', url } });
  // The quota falls by 5,000 and one charge is booked, so a double booking would show in either
  // number.
  expect([before - account.quota, charges()]).toEqual([5_000, 1]);

  application.cloud.disturbNext('/v1/images/generations', { loseAnswer: true });
  const lost = generate();
  await press('Orvane · 图片生成', '确认生成');
  expect(await lost).toEqual({ error: expect.stringContaining('未能确认生图结果') });
  // The second picture was charged although its answer never arrived. A silent retry would have
  // made this three.
  expect(charges()).toBe(2);
});

const button = (name: string) => page.getByRole('button', { name, exact: true });

async function connectSorvel(): Promise<void> {
  await button('技能').click();
  await button('连接Sorvel').click();
  const card = page.getByRole('region', { name: 'Sorvel连接' });
  await card.getByLabel(/API Key$/).fill(sorvel.double.key);
  await card.getByRole('button', { name: '验证并启用' }).click();
  await expect(card).toContainText('Sorvel · 已连接');
}

test('a speaking portrait is made on the GPU that the user has chosen', async () => {
  // The tool works with the key entered here, so connecting comes before the chat.
  await connectSorvel();
  await button('新对话').click();
  // The job names no GPU and claims a confirmed price of 1. Neither may be relied on: the GPU and
  // the price come from what the user picks below.
  const job = {
    engine: 'open_source',
    idempotency_key: 'portrait-1',
    portrait_url: 'https://files.sorvel.example/face.png',
    script_text: '大家好',
    voice_profile_id: 5,
    confirmed_hourly_price: 1,
  };
  await send(page, `演示指令：工具 orvane-sorvel__sorvel_human_run ${JSON.stringify(job)}`);
  const approval = page.getByRole('region', { name: '访问审核' });
  const workflows = await application.nextWindow(() =>
    approval.getByRole('button', { name: '允许执行' }).click(),
  );
  // A window may be gone before the mouse button is let go.
  const choose = (window: Page, name: string) =>
    window
      .getByRole('link', { name })
      .click({ noWaitAfter: true })
      .catch(() => undefined);
  // Choosing a workflow opens a further window for the GPUs, so each click is paired with the wait
  // for the window it brings.
  const gpus = await application.nextWindow(() => choose(workflows, '口播 · 标准'));
  await expect(gpus.getByText('暂无库存')).toBeVisible();
  await choose(gpus, 'L40S');

  const consent = box('确认开机并生成数字人视频（sorvel_human_run）？');
  // The price is that of the chosen GPU, shown together with the statement on consent before
  // anything is submitted.
  await expect(consent).toContainText('36 Sorvel点/小时');
  await expect(consent).toContainText('已获得本次使用的人像、声音和素材授权');
  await consent.getByRole('button', { name: '确认提交' }).click();
  await expect(
    page.getByRole('paragraph').filter({ hasText: 'human-1', visible: true }),
  ).toBeVisible();
  // The job asked with price 1, but 36 was submitted, along with the chosen workflow 41 and GPU 7.
  // The list has one entry, so the job went out once.
  expect(sorvel.double.account.submissions.map(({ args }) => args)).toMatchObject([
    { workflow_config_id: 41, gpu_sku_id: 7, confirmed_hourly_price: 36, consent_confirmed: true },
  ]);
});
