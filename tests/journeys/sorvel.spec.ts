import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, type Page, test } from '@playwright/test';
import { originMapOf, type RunningDouble, startDouble } from '../../standins/services/services.ts';
import {
  createSorvel,
  type SorvelDouble,
  sorvelProxySite,
} from '../../standins/services/sorvel/sorvel.ts';
import {
  type Application,
  chooseInAccountMenu,
  send,
  signIn,
  startApplication,
} from './application.ts';
import { readFiles } from './processes.ts';

let application: Application;
let page: Page;
let main: RunningDouble<SorvelDouble>;
let partner: RunningDouble<SorvelDouble>;

test.beforeEach(async () => {
  main = await startDouble(createSorvel());
  partner = await startDouble(createSorvel(sorvelProxySite));
  application = await startApplication({
    env: { ORVANE_ORIGIN_MAP: originMapOf([main, partner]) },
  });
  page = application.page;
  await signIn(application, page);
});
test.afterEach(async () => {
  await Promise.all([application.stop(), main.stop(), partner.stop()]);
});

const button = (name: string) => page.getByRole('button', { name, exact: true });
const card = () => page.getByRole('region', { name: 'Sorvel连接' });
const consent = () => page.getByRole('dialog').filter({ hasText: /确认.+（sorvel_/ });
const said = (text: string) => page.getByRole('paragraph').filter({ hasText: text, visible: true });
const submissions = ({ double }: RunningDouble<SorvelDouble>) => double.account.submissions;

async function connect(key: string, site?: string): Promise<void> {
  if (site) {
    await card().getByLabel('授权代理站').check();
    await card().getByLabel('代理站 HTTPS 域名').fill(site);
  }
  await card()
    .getByLabel(/API Key$/)
    .fill(key);
  await card().getByRole('button', { name: '验证并启用' }).click();
}

async function connectMainSite(): Promise<void> {
  await button('技能').click();
  await card().getByRole('button', { name: '连接Sorvel' }).click();
  await connect(main.double.key);
  await expect(card()).toContainText('Sorvel · 已连接');
  await button('新对话').click();
}

/** Makes the demo model call a tool, which the user allows. */
async function callTool(name: string, args: object): Promise<void> {
  await send(page, `演示指令：工具 orvane-sorvel__sorvel_${name} ${JSON.stringify(args)}`);
  const approval = page.getByRole('region', { name: '访问审核' });
  await approval.getByRole('button', { name: '允许执行' }).click();
}

const picture = { payload: { config_id: 11, drama_id: 301, prompt: '一只戴草帽的猫' } };

/** The files of the profile that hold a text, by their names. */
const filesWith = (wanted: string): string[] =>
  readFiles(application.folder)
    .filter(({ text }) => text.includes(wanted))
    .map(({ name }) => name);

test('a picture is ordered once, with consent to its price, and the key stays secret', async () => {
  await button('技能').click();
  await card().getByRole('button', { name: '连接Sorvel' }).click();
  await connect('sorvel-wrong-key');
  await expect(card().getByRole('alert')).toContainText('未能连接');
  await connect(main.double.key);
  await expect(card()).toContainText('Sorvel · 已连接');
  await expect(card()).toContainText(/https:\/\/sorvel.invalid · \d+ 个可用工具/);

  await button('新对话').click();
  await callTool('generate_image', picture);
  await expect(consent()).toContainText('模型报价 4 Sorvel点');
  await consent().getByRole('button', { name: '确认提交' }).click();
  await expect(said('image-1')).toBeVisible();
  await send(page, '演示指令：工具 orvane-sorvel__sorvel_account {}');
  await page
    .getByRole('region', { name: '访问审核' })
    .getByRole('button', { name: '允许执行' })
    .click();
  await expect(said('[已隐藏]')).toBeVisible();

  await application.restart();
  page = application.page;
  await callTool('generate_image', picture);
  await expect(said('请先核对历史任务')).toBeVisible();
  expect(submissions(main)).toEqual([
    { tool: 'sorvel_generate_image', args: { ...picture, confirmed: true } },
  ]);

  const { key } = main.double;
  const secrets = readFileSync(
    join(application.folder, 'config/Orvane/agent/config/secrets.yaml'),
    'utf8',
  );
  const pipeSecret = /ORVANE_SORVEL_BRIDGE: (\w{64})/.exec(secrets)?.[1] ?? '';
  expect([filesWith(key), filesWith(pipeSecret)]).toEqual([[], ['secrets.yaml']]);
  expect([application.output(), await page.content()].join()).not.toContain(key);
});

test('the user chooses the model of a video, the cheapest first', async () => {
  await connectMainSite();
  const payload = {
    config_id: 21,
    drama_id: 301,
    prompt: '海浪',
    aspect_ratio: '16:9',
    resolution: '1080p',
    duration: 5,
    video_mode: 'text2video',
    queue_mode: 'realtime',
  };
  let chooser = await application.nextWindow(() => callTool('generate_video', { payload }));
  await expect(chooser.getByRole('listitem')).toHaveText([
    /^速写/,
    /^远景 Pro/,
    /^<b>院线<\/b> & 4K/,
  ]);
  await expect(chooser.getByRole('listitem').getByRole('link')).toHaveCount(2);
  // The window may be gone before the key is let go.
  await chooser.keyboard.press('Escape').catch(() => undefined);
  await expect(said('已取消视频选模')).toBeVisible();
  expect(submissions(main)).toEqual([]);

  chooser = await application.nextWindow(() => callTool('generate_video', { payload }));
  const model = chooser.getByRole('link', { name: /^速写/ });
  await model.click({ noWaitAfter: true }).catch(() => undefined);
  await expect(consent()).toContainText('已选模型 速写 (#22)');
  await consent().getByRole('button', { name: '确认提交' }).click();
  await expect(said('video-1')).toBeVisible();
  expect(submissions(main)).toEqual([
    {
      tool: 'sorvel_generate_video',
      args: { payload: expect.objectContaining({ config_id: 22 }), confirmed: true },
    },
  ]);
});

test('an open chat follows a pause and a new site', async () => {
  await connectMainSite();
  await callTool('projects', {});
  await expect(said('夏日新品短片')).toBeVisible();
  const toggle = (enabled: boolean) =>
    page.evaluate(
      (data) =>
        window.desktopBridge.orvaneWorkbenchRequest('publishing', 'connectorToggle', data, 'demo'),
      { id: 'sorvel', enabled },
    );
  expect(await toggle(false)).toMatchObject({ result: { paused: ['sorvel'] } });
  await send(page, '演示指令：工具 orvane-sorvel__sorvel_projects {}');
  await expect(said('没有名为 orvane-sorvel__sorvel_projects 的工具')).toBeVisible();
  await toggle(true);

  await button('技能').click();
  await card().getByRole('button', { name: '重新绑定' }).click();
  await connect(partner.double.key, partner.double.origin);
  await expect(card()).toContainText('光影工坊 · 已连接');
  await page.goBack();
  await callTool('projects', {});
  await expect(said('夏日新品短片')).toHaveCount(2);
  expect(partner.requests.at(-1)!.body.toString()).toContain('sorvel_projects');
});

test('another user of the computer gets nothing of the connection, and no complaint', async () => {
  await connectMainSite();
  await chooseInAccountMenu(page, '退出登录');
  await application.relaunch(() => button('已保存，退出登录').click());
  page = application.page;
  expect(globSync('config/Orvane/sorvel-binding*', { cwd: application.folder })).toEqual([]);
  await signIn(application, page, { username: 'demo-editor', password: 'orvane-demo' });
  await send(page, '你好');
  await expect(said('我是内置演示模型')).toBeVisible();
  await expect(page.getByText(/扩展.*(?:失败|未能)/)).toBeHidden();
  expect(await page.evaluate(() => window.desktopBridge.sorvelStatus())).toBe(false);
});
