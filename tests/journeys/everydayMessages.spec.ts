/*
 * Types everyday messages into one chat and compares what the scripted model was sent with what
 * was typed. type turns a string into key presses and input-method compositions, startTurn holds a
 * turn open until its caller lets it end, and heardByModel reads the user's messages out of the
 * latest question. The steps run in one conversation whose history grows, so they compare its last
 * messages and not the whole list.
 */
import { expect, type Page, test } from '@playwright/test';
import { compose } from './application.ts';
import { shownChat, startWorkspaceChat, type WorkspaceChat } from './workspaceChat.ts';

let chat: WorkspaceChat;
let page: Page;
test.beforeEach(async () => {
  chat = await startWorkspaceChat();
  ({ page } = chat.application);
});
test.afterEach(() => chat.stop());

/** Types as people do, Chinese with an input method; "⏎" is the Enter key. */
async function type(text: string): Promise<void> {
  // Cuts the text into Enter marks, runs of printable ASCII and runs of everything else:
  // "总结@报告55⏎" becomes 总结, @, 报告, 55 and ⏎. The full-width ＠ is not ASCII, so it goes through the
  // input method.
  for (const [part] of text.matchAll(/⏎|[\x20-\x7e]+|[^⏎\x20-\x7e]+/g)) {
    if (part === '⏎') {
      await page.keyboard.press('Enter');
      // The key may wait for the list of files, as people do who see it load.
      await expect(page.getByText(/^正在(扫描文件|加载命令)…$/)).toHaveCount(0);
      // Waits until no text field is tied to another element by aria-controls, so that an open
      // list of suggestions does not take the keys that follow.
      await expect(page.locator('textarea[aria-controls]')).toHaveCount(0);
    } else if (/^[\x20-\x7e]/.test(part)) await page.keyboard.type(part);
    else await compose(page, 'pin yin', part);
  }
}

/** What the user said, as the model read it in its last question. */
function heardByModel(): string[] {
  // Before the first question there is no body; the empty list lets a polling caller try again
  // instead of failing on the parse.
  const { messages } = JSON.parse(chat.model.questions.at(-1)?.body ?? '{"messages":[]}') as {
    messages: { role: string; content: string }[];
  };
  return messages.filter(({ role }) => role === 'user').map(({ content }) => content);
}

/** Begins a turn that ends when the returned function is called. */
async function startTurn(): Promise<() => void> {
  const answer = Promise.withResolvers<void>();
  // The number of questions so far makes the text differ from turn to turn, so the wait below
  // cannot be met by an earlier answer.
  const text = `第 ${chat.model.questions.length} 次在写`;
  // Queued before the message is typed, so the reply is ready when the question arrives. Its end
  // hangs on the promise that the caller resolves.
  chat.model.replies.push({ text, endsWith: answer.promise });
  await type('开始⏎');
  // Once the text shows, the model has been asked; a caller can count the questions from here on.
  await expect(page.getByText(text)).toBeVisible();
  return answer.resolve;
}

/** Sent between two turns: what is typed, and what the model hears where that differs. */
const messages: readonly (readonly [typed: string, heard?: string])[] = [
  ['把周报发到 anna@example.com'],
  ['email li.na_01@163.com，谢谢'],
  ['npm i @types/node@20 是什么意思'],
  ['npm i @types/node@20'],
  ['看看 https://example.com/@anna/报告55'],
  ['总结@报告55⏎', '总结$PROJECT/报告55.md'],
  ['@报告55⏎总结一下', '$PROJECT/报告55.md总结一下'],
  ['对比＠报告55⏎和上月', '对比$PROJECT/报告55.md和上月'],
  ['请把结果告诉@小李，谢谢'],
  ['/Users/li/Desktop/四月报表.xlsx'],
  ['C:\\Users\\li\\报表.xlsx 有几行'],
  ['// TODO: 这行是什么意思'],
  ['/status 是什么命令？'],
];

/** Written while the agent works: they wait for the end of the turn. */
const followUps = [
  'frontend 也改一下',
  'send it',
  'append a row',
  'Calendar 里也加上',
  "don't stop",
  '不要停，继续写',
  '取消 Tom 的会议邀请',
  '发给 bob@example.com',
];

const interruptions = ['停', 'stop', 'Please stop!', '等一下，先别发'];

test('everyday messages do what they say, whenever and however they are typed', async () => {
  // The files share their beginning, so the number has to decide: 报告55 must find 报告55.md among 71.
  for (let number = 1; number <= 71; number += 1) chat.write(`报告${number}.md`, '');
  const field = shownChat(page).getByRole('textbox', { name: '消息', exact: true });
  await field.focus();

  for (const [typed, heard = typed] of messages) {
    await test.step(typed, async () => {
      await type(`${typed}⏎`);
      // A function as the replacement keeps a dollar sign in the project's path from being read as
      // a replacement pattern.
      const said = heard.replace('$PROJECT', () => chat.project);
      await expect.poll(() => heardByModel().at(-1)).toBe(said);
      await expect(field).toHaveValue('');
    });
  }

  await test.step('a command is answered without the model', async () => {
    const asked = chat.model.questions.length;
    // The slash is the full-width one that an input method gives, and it must work like the plain
    // one.
    await type('／status⏎⏎');
    await expect(page.getByText('会话编号')).toBeVisible();
    expect(chat.model.questions).toHaveLength(asked);
  });

  await test.step('a message that begins with a path joins the running turn', async () => {
    const endTurn = await startTurn();
    const asked = chat.model.questions.length;
    // The first Enter takes the file from the list, the second sends the message.
    await type('@报告7.md⏎也看看⏎');
    const sendNow = page.getByRole('button', { name: '立即发送排队消息' });
    await sendNow.click();
    await expect(sendNow).toBeHidden();
    // The message has joined the turn, but the model's answer is still held open, so no new
    // question may have gone out. It follows once endTurn is called.
    expect(chat.model.questions).toHaveLength(asked);
    endTurn();
    await expect.poll(() => heardByModel().at(-1)).toBe(`${chat.project}/报告7.md也看看`);
  });

  await test.step('what is written during a turn waits for its end', async () => {
    const endTurn = await startTurn();
    const asked = chat.model.questions.length;
    for (const followUp of followUps) await type(`${followUp}⏎`);
    // The button counts one message fewer than are waiting: eight follow-ups give "+7".
    await expect(page.getByRole('button', { name: `+${followUps.length - 1}` })).toBeVisible();
    expect(chat.model.questions).toHaveLength(asked);
    endTurn();
    // All of them must stand at the end of one question, in the order in which they were written.
    await expect.poll(() => heardByModel().slice(-followUps.length)).toEqual(followUps);
  });

  for (const interruption of interruptions) {
    await test.step(interruption, async () => {
      // The returned function is left uncalled, so the answer does not end by itself. The model
      // can hear the next message only if that message breaks off the turn.
      await startTurn();
      await type(`${interruption}⏎`);
      await expect.poll(() => heardByModel().at(-1)).toBe(interruption);
    });
  }
});
