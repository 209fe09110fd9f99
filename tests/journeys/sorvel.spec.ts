import { expect, type Page, test } from '@playwright/test';
import { originMapOf, type RunningDouble, startDouble } from '../../standins/services/services.ts';
import {
  createSorvel,
  type SorvelDouble,
  sorvelProxySite,
} from '../../standins/services/sorvel/sorvel.ts';
import { type Application, send, signIn, startApplication } from './application.ts';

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
const consent = () =>
  page.getByRole('alertdialog').or(page.getByRole('dialog')).filter({ hasText: '确认提交' });
const said = (text: string) => page.getByRole('paragraph').filter({ hasText: text, visible: true });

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

/** Makes the demo model call a tool, which the user allows. */
async function callTool(name: string, args: object): Promise<void> {
  await send(page, `演示指令：工具 orvane-sorvel__sorvel_${name} ${JSON.stringify(args)}`);
  const approval = page.getByRole('region', { name: '访问审核' });
  await approval.getByRole('button', { name: '允许执行' }).click();
}

const picture = { payload: { config_id: 11, drama_id: 301, prompt: '一只戴草帽的猫' } };

test('a picture is ordered once, with consent to its price, and never a second time', async () => {
  await button('技能').click();
  await card().getByRole('button', { name: '连接Sorvel' }).click();
  await connect('sorvel-wrong-key');
  await expect(card().getByRole('alert')).toContainText('未能连接');
  await connect(main.double.key);
  await expect(card()).toContainText('Sorvel · 已连接');
  await expect(card()).toContainText('个可用工具');

  await button('新对话').click();
  await callTool('generate_image', picture);
  await expect(consent()).toContainText('模型报价 4 Sorvel点');
  await consent().getByRole('button', { name: '确认提交' }).click();
  await expect(said('image-1')).toBeVisible();
  expect(main.double.account.submissions).toHaveLength(1);
});
