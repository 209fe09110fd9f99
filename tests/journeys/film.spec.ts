/*
 * Follows one turn of the film team from the user's question to the library behind it. Four
 * prepared replies drive a delegation, a library search and two closing texts, while the test
 * answers the access questions and reads the member's record in the side panel. It then opens the
 * library beside the chat, searches it and reads a document. Requests are recorded from the start,
 * to prove that the documents are fetched only when the library is opened.
 */
import { expect, test } from '@playwright/test';
import { type Application, send, signIn, startApplication } from './application.ts';
import { type ModelServer, startModelServer } from './modelServer.ts';
import { chooseProvider } from './ownProvider.ts';
import { sidePanel } from './workspaceChat.ts';

let application: Application;
let model: ModelServer;
test.beforeEach(async () => {
  [application, model] = await Promise.all([startApplication(), startModelServer()]);
});
test.afterEach(() => Promise.all([application.stop(), model.stop()]));

test('the film team works by the documents of its library, which the user reads beside the chat', async () => {
  const { page } = application;
  const fetched: string[] = [];
  page.on('request', (request) => void fetched.push(request.url()));
  const button = (name: string | RegExp) =>
    page.getByRole('button', { name, exact: true }).filter({ visible: true });
  const answer = (name: string) =>
    page.getByRole('region', { name: '访问审核' }).getByRole('button', { name }).click();
  await signIn(application, page);
  await chooseProvider(page, model);
  await button('添加').click();
  await button('团队').click();
  await button(/^影视创作团队/).click();
  // The panel opens by itself only while the turn goes on.
  const panelSeen = Promise.withResolvers<void>();
  const research = { role: 'storyboard', query: '正反打怎样不跳轴' };
  // Served in this order: the delegation, the member's search, the member's report and the closing
  // answer. The last one stays open until panelSeen is resolved.
  model.replies.push(
    { call: { name: 'summon__delegate', input: { instructions: '【分镜师】核对轴线。' } } },
    { call: { name: 'orvane-knowledge__drama_research', input: research } },
    { text: '机位都在西侧。' },
    { text: '分镜没有跳轴。', endsWith: panelSeen.promise },
  );
  await send(page, '看看第 3 集的分镜');
  // Refusing the first question must not end the turn: a second one follows and is allowed.
  await answer('拒绝');
  await answer('允许执行');
  const panel = sidePanel(page);
  await panel.getByRole('button', { name: /^分镜师/ }).click();
  // Only now may the turn end, as the member has been opened in the panel.
  panelSeen.resolve();
  await button(/^查看工作记录/).click();
  await panel.getByText(/^影视库 · 已读取 \d 个片段$/).click();
  await expect(panel.getByText(/^轴线、视线与正反打 · /)).toBeVisible();

  const documents = () => fetched.filter((url) => url.includes('FilmLibrary'));
  await panel.getByText('团队', { exact: true }).click();
  // Showing the team and reading its record must not have loaded any document yet.
  expect(documents()).toEqual([]);
  await button('影视库').click();
  const library = panel.getByRole('region', { name: '影视创作知识库' });
  // The \1 demands the same number twice, as in "12 篇资料 · 共 12 篇": with no filter set, the whole
  // library is listed.
  await expect(library.getByRole('status')).toHaveText(/^(\d+) 篇资料 · 共 \1 篇$/);
  expect(documents()).not.toEqual([]);
  // The search words and the role chosen next apply together, and the document opened below has to
  // pass both.
  await library.getByRole('searchbox').fill('分镜 轴线');
  await library.getByRole('combobox').click();
  await page.getByRole('option', { name: '摄影指导' }).click();
  await button('电影语法：景别、切点与方向').click();
  await expect(library.getByRole('table')).toBeInViewport();
  await expect(library.getByRole('link')).toHaveCount(0);
});
