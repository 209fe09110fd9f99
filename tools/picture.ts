/** Takes the pictures in the README: whatever they show is done in the application just before. */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, type Page } from '@playwright/test';
import { send, signIn, startApplication } from '../tests/journeys/application.ts';
import { buildWhatIsStale } from './build.ts';

const folder = join(import.meta.dirname, '..', 'docs');
const size = { width: 1440, height: 900 };

const margins = `| 门店 | 收入/元 | 毛利率 | 环比 |
| --- | ---: | ---: | ---: |
| 静安店 | 184,200 | 36.4% | −0.7 |
| 徐汇店 | 152,860 | 33.1% | −4.1 |
| 天河店 | 201,540 | 41.0% | +1.2 |
`;

const report =
  '写一份文档：第 38 周毛利回顾。结论：天河店最高，徐汇店比上周低 4.1 个点；原因是冷饮促销的补贴还没有入账。下周：向总部核对补贴单；促销改为满 50 减 5；周三前复盘徐汇店的损耗。';

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
const row = (page: Page, name: string) =>
  page
    .getByRole('region', { name: '会话', exact: true })
    .getByRole('button', { name, exact: true });

async function makeGroup(page: Page, name: string): Promise<void> {
  await button(page, '新建分组').click();
  await page.getByLabel('分组名称').fill(name);
  await button(page, '创建').click();
}

async function startSession(page: Page, message: string, group?: string): Promise<void> {
  await button(page, group ? `在 ${group} 中新建会话` : '新对话').click();
  await expect(page.getByRole('heading', { name: 'Orvane，我帮你' })).toBeVisible();
  await send(page, message);
  await expect(row(page, message)).toHaveAttribute('aria-current', 'page');
}

/** A chat with a document beside it, among other work. */
async function showWindow(page: Page): Promise<void> {
  for (const group of ['官网改版', '门店周报']) await makeGroup(page, group);
  await button(page, '门店周报 更多操作').click();
  await page.getByRole('menuitem', { name: '置顶' }).click();
  await startSession(page, '周五全员会主持稿');
  await startSession(page, '首页首屏文案三稿', '官网改版');
  await startSession(page, '预约表单校验', '官网改版');
  await startSession(page, '第 37 周异常订单复核', '门店周报');
  await startSession(page, '第 38 周毛利对比', '门店周报');

  const attachment = { name: '门店毛利.md', mimeType: '', buffer: Buffer.from(margins) };
  await page.locator('input[type=file]').last().setInputFiles(attachment);
  await send(page, '总结附件');
  await expect(page.getByRole('cell', { name: '天河店' })).toBeVisible();
  await send(page, report);
  await page.getByRole('button', { name: '允许执行' }).click();
  await expect(page.getByRole('complementary', { name: '交付文件与浏览器' })).toBeVisible();

  // What was read loses its mark of news; one session keeps it.
  const read = ['周五全员会主持稿', '首页首屏文案三稿', '预约表单校验'];
  for (const name of [...read, '第 38 周毛利对比']) await row(page, name).click();
}

async function showExperts(page: Page): Promise<void> {
  await button(page, '应用').click();
  await expect(page.getByRole('heading', { name: '全部专家' })).toBeVisible();
}

async function showLibrary(page: Page): Promise<void> {
  await button(page, '资料库').click();
  await expect(page.getByRole('button', { name: /上半年销售汇总/ }).first()).toBeVisible();
}

async function takePicture(page: Page, name: string): Promise<void> {
  await page.mouse.move(size.width / 2, 0);
  await page.waitForTimeout(1_000);
  const session = await page.context().newCDPSession(page);
  const { data } = await session.send('Page.captureScreenshot', {
    clip: { x: 0, y: 0, ...size, scale: 2 },
  });
  writeFileSync(join(folder, name), data, 'base64');
  console.log(join('docs', name));
}

buildWhatIsStale();
const application = await startApplication();
try {
  const { page } = application;
  await page.setViewportSize(size);
  await signIn(application, page);
  await page.evaluate(() => window.desktopBridge.setSetting('theme', 'light'));
  await page.reload();
  await showWindow(page);
  await takePicture(page, 'window.png');
  await showExperts(page);
  await takePicture(page, 'experts.png');
  await showLibrary(page);
  await takePicture(page, 'library.png');
} finally {
  await application.stop();
}
process.exit(0);
