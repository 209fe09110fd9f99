import { expect, type Page, test } from '@playwright/test';
import { AgentWindow } from '../agentWindow.ts';
import { startLiveVoiceProvider } from '../liveVoiceProvider.ts';
import { chooseInAccountMenu, reach } from './application.ts';
import { shownChat, startWorkspaceChat, type WorkspaceChat } from './workspaceChat.ts';

let provider: Awaited<ReturnType<typeof startLiveVoiceProvider>>;
let chat: WorkspaceChat;
let page: Page;

test.beforeEach(async () => {
  provider = await startLiveVoiceProvider();
  chat = await startWorkspaceChat(provider.environment);
  page = chat.application.page;
  const agent = await AgentWindow.openBeside(page);
  await agent.nimbrel.configUpsert_unstable({ key: 'NIMBREL_LIVE_VOICE_ENABLED', value: true });
  agent.close();
  await chat.openChat('通话');
});
test.afterEach(async () => {
  await chat.stop();
  await provider.stop();
});

const button = (name: string) => shownChat(page).getByRole('button', { name, exact: true });
const said = (text: string) => shownChat(page).getByRole('paragraph').filter({ hasText: text });

/** The echo cancellation takes more or less of the sound away; silence is below a tenth of this. */
const AUDIBLE = 0.001;

async function call(): Promise<void> {
  await reach(page, button('开始实时语音'));
  await page.keyboard.press('Enter');
  await expect(button('结束实时语音')).toBeVisible();
}

test('a call: sound both ways, mute, a task with its approval, and the words stay in the chat', async () => {
  await call();
  await expect.poll(provider.loudness).toBeGreaterThan(AUDIBLE);
  const playing = await page.evaluate(() => navigator.mediaDevices.enumerateDevices());
  expect(playing.length).toBeGreaterThan(0);
  await button('麦克风静音').press('Enter');
  await expect(button('取消静音')).toHaveAttribute('aria-pressed', 'true');
  await expect.poll(provider.loudness).toBeLessThan(0.0001);
  await button('取消静音').press('Enter');
  await expect.poll(provider.loudness).toBeGreaterThan(AUDIBLE);

  for (const delta of ['列出', '这里的文件']) {
    provider.tell({ type: 'session.input_transcript.delta', delta });
  }
  provider.tell({ type: 'session.output_transcript.delta', delta: '好的，我看一下。' });
  await expect(said('列出这里的文件')).toBeVisible();
  chat.write('账目.txt', '1');
  const thinking = Promise.withResolvers<void>();
  chat.model.replies.push(
    { call: { name: 'developer__tree', input: { path: '.' } } },
    { text: '这里有一个文件，叫账目。', endsWith: thinking.promise },
  );
  provider.tell({ type: 'session.delegation.created', delegation: { id: 'task_1' } });
  const approval = page.getByRole('region', { name: '访问审核' });
  await approval.getByRole('button', { name: '允许执行' }).click();
  // Nobody has typed a message, yet the agent is at work.
  const row = page.getByRole('region', { name: '会话', exact: true }).getByRole('listitem');
  await expect(row.filter({ hasText: '通话' }).getByTitle('正在生成')).toBeVisible();
  await expect(button('正在处理，查看任务步骤')).toBeVisible();
  thinking.resolve();
  await expect(button('已完成，查看任务步骤')).toBeVisible();
  const results = () => provider.calls[0]!.said.filter(({ delegation_id: id }) => id === 'task_1');
  await expect
    .poll(results)
    .toMatchObject([{ type: 'session.commentary.append', content: '这里有一个文件，叫账目。' }]);
  expect(chat.model.questions.at(-1)!.body).toContain('账目.txt');
  expect(chat.model.questions.at(-1)!.body).toContain('好的，我看一下。');

  await button('结束实时语音').press('Enter');
  await expect(button('开始实时语音')).toBeEnabled();
  expect(provider.isClosed()).toBe(true);
  await page.reload();
  for (const text of ['列出这里的文件', '这里有一个文件，叫账目。']) {
    await expect(said(text)).toBeVisible();
  }
  await expect(shownChat(page).getByText('spoken in a live call')).toBeHidden();
});

test('a call ends with its screen, page, account, chat, provider and window', async () => {
  await call();
  await page.getByRole('button', { name: '技能', exact: true }).click();
  await expect.poll(() => provider.isClosed()).toBe(true);
  await page.goBack();

  await call();
  await page.reload();
  await expect.poll(() => provider.isClosed()).toBe(true);

  await call();
  await chooseInAccountMenu(page, '切换账号');
  await expect.poll(() => provider.isClosed()).toBe(true);
  await page.keyboard.press('Escape');

  await call();
  const sessions = page.getByRole('region', { name: '会话', exact: true });
  await sessions.getByRole('button', { name: '通话 更多操作' }).click();
  await page.getByRole('menuitem', { name: '归档', exact: true }).click();
  await expect.poll(() => provider.isClosed()).toBe(true);

  await call();
  provider.calls.at(-1)!.socket!.terminate();
  await expect(button('实时语音中断，点击重试')).toBeEnabled();

  await button('实时语音中断，点击重试').press('Enter');
  await expect(button('结束实时语音')).toBeVisible();
  const other = await chat.application.nextWindow(() =>
    page.evaluate(() => window.desktopBridge.createChatWindow()),
  );
  await page.close();
  await expect.poll(() => provider.isClosed()).toBe(true);
  expect(other.isClosed()).toBe(false);
});
