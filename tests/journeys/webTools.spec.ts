import { expect, type Page, test } from '@playwright/test';
import { browserEnvironment, startFormSite } from '../formSite.ts';
import { isRunning } from '../isRunning.ts';
import { type Application, send, signIn, startApplication } from './application.ts';
import { findProcesses } from './processes.ts';

let application: Application;
let page: Page;

test.beforeEach(async () => {
  application = await startApplication({ env: browserEnvironment() });
  ({ page } = application);
  await signIn(application, page);
});
test.afterEach(() => application.stop());

const approval = () => page.getByRole('region', { name: '访问审核' });
const answers = () => page.getByRole('paragraph').filter({ hasText: /^(结果是|得到|找到|这一步)/ });

/** Has the model call one tool, allows it, and waits for what the model says of the result. */
async function useTool(name: string, input: object, warning = ''): Promise<void> {
  const known = await answers().count();
  await send(page, `演示指令：工具 ${name} ${JSON.stringify(input)}`);
  await expect(approval()).toContainText(warning);
  await approval().getByRole('button', { name: '允许执行' }).click();
  await expect(answers()).toHaveCount(known + 1, { timeout: 60_000 });
}

test('the agent fills in a form in a browser, which starts for it and ends with it', async () => {
  test.slow();
  const site = await startFormSite();
  try {
    await send(page, '1 + 1');
    await expect(page.getByText('1 + 1 = 2')).toBeVisible();
    expect(findProcesses(application, 'cli.js')).toEqual([]);

    await useTool('orvane-browser__browser_navigate', { url: site.url }, '本机或内网');
    const fields = [
      { name: '姓名', type: 'textbox', target: '[name=name]', value: '王小明' },
      { name: '城市', type: 'combobox', target: '[name=city]', value: '上海' },
      { name: '晚宴', type: 'checkbox', target: '[name=dinner]', value: 'true' },
    ];
    await useTool('orvane-browser__browser_fill_form', { fields });
    await useTool('orvane-browser__browser_take_screenshot', { filename: '报名.png' });
    await expect(page.getByRole('img', { name: '网页或屏幕截图' })).toBeVisible();
    await useTool('orvane-browser__browser_click', { target: 'button' });
    expect(site.submitted).toEqual([{ name: '王小明', city: '上海', dinner: 'on' }]);

    const playwright = findProcesses(application, 'cli.js');
    expect(playwright).toHaveLength(1);
    await application.restart();
    await expect.poll(() => playwright.filter(isRunning)).toEqual([]);
  } finally {
    site.stop();
  }
});

test('a search names its sources; a picture is shown and charged once, also after a reload', async () => {
  await useTool('orvane-search__search_web', { query: '咖啡市场' });
  await expect(answers()).toContainText('演示服务自带的网页');

  await useTool('orvane-image__generate_image', { prompt: '远山' }, '扣除积分');
  await expect(page.getByRole('img', { name: '生成的图片' })).toBeVisible();
  await page.reload();
  await expect(page.getByRole('img', { name: '生成的图片' })).toBeVisible();
  const { state } = application.cloud;
  const charged = state.usageOf(state.findAccount('demo')!).map(({ model_name }) => model_name);
  expect(charged.filter((model) => model === 'demo-image')).toHaveLength(1);
  // Each turn costs much the same, and the picture 2 points more.
  await expect(async () => {
    const told = await page.getByText(/^已消耗 [\d.]+ 积分/).allInnerTexts();
    const [search = 0, picture = 0] = told.map((text) => Number(/[\d.]+/.exec(text)));
    expect(picture - search).toBeCloseTo(2, 0);
  }).toPass();
});
