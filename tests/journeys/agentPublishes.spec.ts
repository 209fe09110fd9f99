/*
 * Lets the agent publish an article to a double of the official account, and counts the requests
 * that change something there. The test connects the account, tries the reading tool, then the
 * writing one with approval, and repeats the same call after a restart. The double outlives the
 * restart, so its list of requests shows whether the article went out twice.
 */
import { expect, type Page, test } from '@playwright/test';
import { originMapOf, type RunningDouble, startDouble } from '../../standins/services/services.ts';
import { createWeChat, type WeChatDouble } from '../../standins/services/weChat.ts';
import { type Application, send, signIn, startApplication } from './application.ts';

let weChat: RunningDouble<WeChatDouble>;
let application: Application;
let page: Page;

test.beforeEach(async () => {
  weChat = await startDouble(createWeChat());
  const env = { ORVANE_ORIGIN_MAP: originMapOf([weChat]) };
  application = await startApplication({ env });
  // Set again after the restart as well, since the helpers below look at this variable when they
  // are called.
  ({ page } = application);
  await signIn(application, page);
});
test.afterEach(async () => {
  await application.stop();
  await weChat.stop();
});

const approval = () => page.getByRole('region', { name: '访问审核' });
const allow = () => approval().getByRole('button', { name: '允许执行' }).click();
const said = (text: string | RegExp) =>
  page.getByRole('paragraph').filter({ hasText: text, visible: true });

/** The changes that have reached the official account. */
const changes = () =>
  weChat.requests
    .map(({ path }) => path.replace('/cgi-bin/', ''))
    .filter((path) => /add|submit|mass/.test(path));

/** Once this shows, a new chat has the tools for the account. */
const showsConnected = () => expect(page.getByTitle('微信公众号', { exact: true })).toBeVisible();

test('the agent publishes an article once, also when it is told again after a restart', async () => {
  const { appId, secret, account } = weChat.double;
  await page.evaluate(
    (credentials) =>
      window.desktopBridge.orvaneWorkbenchRequest('publishing', 'connect', credentials, 'demo'),
    { appId, secret },
  );
  // The account was connected past the page, through the bridge, so the page is loaded anew to
  // show it.
  await page.reload();

  const call = {
    app: 'wechat',
    account_key: `wechat:manual:${appId}`,
    operation: 'wechat_publish',
    parameters: { title: '冬天的第一杯茶', body: '水要烧开。\n\n茶要趁热。' },
  };
  const callTool = (tool: string) =>
    send(page, `演示指令：工具 orvane-channels__${tool} ${JSON.stringify(call)}`);

  await showsConnected();
  await callTool('app_read');
  await expect(said('请使用 app_write')).toBeVisible();
  // The reading tool turns a publishing call away, and nothing may have reached the account.
  expect(changes()).toEqual([]);

  await callTool('app_write');
  await expect(approval()).toContainText('公开发表');
  // The question alone must not send anything; the requests come after allow.
  expect(changes()).toEqual([]);
  await allow();
  await expect(said('submitted')).toHaveCount(1);
  const once = ['material/add_material', 'draft/add', 'freepublish/submit'];
  expect(changes()).toEqual(once);
  const [article] = account.published;
  // Each of the three lines of the body becomes a paragraph, the empty one with a line break
  // inside.
  expect(article!.articles).toMatchObject([
    { title: '冬天的第一杯茶', content: '<p>水要烧开。</p><p><br></p><p>茶要趁热。</p>' },
  ]);

  await application.restart();
  ({ page } = application);
  await showsConnected();
  await callTool('app_write');
  await allow();
  await expect(said(article!.publish_id)).toBeVisible();
  // The same call gives the publish_id of the first article. A second publication would have added
  // to the three requests.
  expect(changes()).toEqual(once);
});
