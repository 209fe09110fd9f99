import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, type Page, test } from '@playwright/test';
import { AgentWindow } from '../agentWindow.ts';
import { send } from './application.ts';
import { shownChat, startWorkspaceChat, type WorkspaceChat } from './workspaceChat.ts';

let chat: WorkspaceChat;
let page: Page;
test.beforeEach(async () => {
  chat = await startWorkspaceChat();
  page = chat.application.page;
});
test.afterEach(() => chat.stop());

/** Three colours, a second each, with a tone. */
const film = readFileSync(join(import.meta.dirname, '../fixtures/video/three-colours.mp4'));

/** Pastes a film into the composer. */
const attachClip = (name: string, content = film) =>
  page.evaluate(
    ([fileName, base64]) => {
      const bytes = Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0));
      const clipboardData = new DataTransfer();
      clipboardData.items.add(new File([bytes], fileName, { type: 'video/mp4' }));
      const boxes = document.querySelectorAll('[data-session-id]:not([hidden]) textarea');
      boxes[0]?.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }));
    },
    [name, content.toString('base64')] as const,
  );

interface Part {
  type: string;
  text?: string;
  image_url?: { url: string };
}
interface Message {
  role: string;
  content: string | Part[] | null;
}
const latestQuestion = (): Message[] => JSON.parse(chat.model.questions.at(-1)!.body).messages;

/** The first picture or video that the model was shown. */
function shownPicture(): string {
  const parts = latestQuestion().flatMap(({ content }) => (Array.isArray(content) ? content : []));
  return parts.find(({ type }) => type === 'image_url')?.image_url?.url ?? '';
}

/** Sends a message and waits for the answer to it. */
async function ask(text: string, ...replies: WorkspaceChat['model']['replies']): Promise<void> {
  const said = `好了 ${chat.model.questions.length}`;
  chat.model.replies.push(...replies, { text: said });
  await send(page, text);
  const answer = shownChat(page).getByText(said);
  const approval = page.getByRole('region', { name: '访问审核' });
  await expect(answer.or(approval)).toBeVisible();
  if (await approval.isVisible()) {
    await approval.getByRole('button', { name: '允许执行' }).click();
  }
  await expect(answer).toBeVisible();
}

const attachedId = () =>
  /video_read id=([0-9a-f-]{36})/.exec(chat.model.questions.at(-1)!.body)?.[1];
const readVideo = (id = '', more = {}) => ({
  call: { name: 'orvane-knowledge__video_read', input: { id, ...more } },
});

/** The main colours of a sheet's cells, read where each frame has its middle. */
const coloursOf = (url: string, columns: number, count: number) =>
  page.evaluate(
    async ([source, width, frames]) => {
      const image = new Image();
      image.src = source;
      await image.decode();
      const canvas = document.createElement('canvas');
      [canvas.width, canvas.height] = [image.width, image.height];
      const drawing = canvas.getContext('2d')!;
      drawing.drawImage(image, 0, 0);
      const rows = Math.ceil(frames / width);
      return Array.from({ length: frames }, (_, index) => {
        const x = ((index % width) + 0.5) * (image.width / width);
        const y = (Math.floor(index / width) + 0.4) * (image.height / rows);
        const [red = 0, green = 0, blue = 0] = drawing.getImageData(x, y, 1, 1).data;
        return ['red', 'lime', 'blue'][[red, green, blue].indexOf(Math.max(red, green, blue))];
      });
    },
    [url, columns, count] as const,
  );

test('the agent looks at an attached clip: its frames on one sheet, with their times', async () => {
  await chat.openChat('看录像', chat.project, 'vision-model');
  await attachClip('录像.mp4');
  await expect(shownChat(page).getByText('按需读取本地画面和语音，不上传原片')).toBeVisible();
  await ask('里面有什么？');
  await ask('看三帧', readVideo(attachedId(), { mode: 'frames', count: 3 }));
  const messages = latestQuestion();
  const told = messages.findLast(({ role }) => role === 'tool')?.content;
  expect(told).toContain('文件名：录像.mp4。本地抽样');
  expect(told).toMatch(/3 帧 · 未请求语音/);
  expect(told).toMatch(/0\.\d\ds、1\.\d\ds、2\.\d\ds/);
  expect(await coloursOf(shownPicture(), 2, 3)).toEqual(['red', 'lime', 'blue']);
});

test('what cannot be read is said: a broken clip, one that a reload has taken away', async () => {
  const told = () => latestQuestion().findLast(({ role }) => role === 'tool')?.content;
  await attachClip('坏的.mp4', Buffer.from('no film'));
  await ask('里面有什么？');
  const id = attachedId();
  await ask('看看', readVideo(id));
  expect(told()).toBe('无法读取视频画面，请尝试转为 H.264 编码的 MP4。');
  await page.reload();
  await ask('再看看', readVideo(id));
  expect(told()).toBe('附件已失效，请重新添加视频。');
});

test('a model of the cloud that takes videos gets the clip itself, in that turn only', async () => {
  const agent = await AgentWindow.openBeside(page);
  const model = 'gemini-4-carbon';
  const input = JSON.stringify({
    name: '云端',
    working_dir: chat.project,
    provider_name: await agent.addProvider('Orvane Cloud', chat.model.url, model),
    model_config: { model_name: model },
    conversation: [],
  });
  const { sessionId } = await agent.nimbrel.sessionImport_unstable({ input });
  agent.close();
  await chat.showChat(sessionId);
  await attachClip('录像.mp4');
  await expect(shownChat(page).getByText('发送时将原视频交给 Gemini 理解')).toBeVisible();
  await ask('里面有什么？');
  expect(shownPicture()).toMatch(/^data:video\/mp4;base64,.{10000}/);
  await ask('还有呢？');
  expect(shownPicture()).toBe('');
});
