/*
 * Runs the application against a model server of the test's own and follows providers from set-up
 * to deletion, by mouse and by keyboard. Each test begins signed in, with a fresh application and
 * a fresh server started with `KEY`. The tests steer the server through `replies` and `models`,
 * and read `questions` to see which model, key, headers and body reached it. What the user gets is
 * judged by the page, and where the key is kept by the files of the application.
 */
import { expect, type Locator, type Page, test } from '@playwright/test';
import { accountButton, type Application, send, signIn, startApplication } from './application.ts';
import { type ModelServer, startModelServer } from './modelServer.ts';
import { placesOf } from './processes.ts';
import { addProvider, leaveProviders, openProviders } from './providerScreens.ts';

const KEY = 'key-of-this-journey-4711';

let application: Application;
let provider: ModelServer;
test.beforeEach(async () => {
  // Neither start needs the other, so they run side by side; signing in has to wait for the
  // application.
  [application, provider] = await Promise.all([startApplication(), startModelServer(KEY)]);
  await signIn(application, application.page);
});
test.afterEach(() => Promise.all([application.stop(), provider.stop()]));

/** Types into a closed list of choices, as a user does who knows the name. */
async function choose(page: Page, list: string, text: string): Promise<void> {
  // The dialog has placed the focus, and knows its providers.
  await expect(page.getByRole('dialog').locator(':focus')).toBeVisible();
  // This waits for the list of models even when `list` names the one of the providers, as in the
  // deletion below.
  await expect(page.getByRole('combobox', { name: '选择模型' })).toBeEnabled();
  await page.getByRole('combobox', { name: list }).focus();
  // The keys go to whatever has the focus. A part of the name is enough: 'sec' leads to
  // second-model, and Enter takes it.
  await page.keyboard.type(text);
  await page.keyboard.press('Enter');
}

test('a provider of one’s own: its key stays hidden, its models answer, then it goes', async () => {
  const { page } = application;
  await openProviders(page);
  await addProvider(page, provider, '兼容 OpenAI', '我的服务');
  await expect(page.getByRole('heading', { name: '选择模型' })).toBeVisible();
  // Nothing is chosen here, so the model offered first is used: first-vision-model, which
  // `addProvider` lists before second-model.
  await page.getByRole('button', { name: '使用此模型' }).click();
  await leaveProviders(page);

  await send(page, '你好');
  await expect(page.getByText('这里是 first-vision-model。')).toBeVisible();

  await page.getByRole('button', { name: 'first-vision-model' }).click();
  await page.getByRole('menuitem', { name: '更换模型…' }).click();
  await choose(page, '选择模型', 'sec');
  await page.getByRole('button', { name: '使用此模型' }).click();
  await expect(page.getByRole('button', { name: 'second-model' })).toBeVisible();
  await send(page, '你又是谁');
  await expect(page.getByText('这里是 second-model。')).toBeVisible();
  // A question holds more than these two values, so only they are compared; other questions may
  // stand around the one looked for.
  const asked = provider.questions.map(({ model, key }) => [model, key]);
  expect(asked).toContainEqual(['second-model', KEY]);

  await openProviders(page);
  // A locator is looked up anew at each use, so `card` also serves the later visits to this
  // screen.
  const card = page.getByRole('listitem').filter({ hasText: '我的服务' });
  await card.getByText(new URL(provider.url).host).click();
  await expect(page.getByLabel('API 密钥', { exact: true })).toHaveValue('');
  // The markup need not show what an input holds, so the empty field above and the content of the
  // page are two separate checks.
  expect(await page.content()).not.toContain(KEY);

  // A change without the key keeps it; a header counts although it was never added.
  await page.getByRole('textbox', { name: '名称', exact: true }).fill('X-Team');
  await page.getByRole('textbox', { name: '值', exact: true }).fill('red');
  await page.getByRole('button', { name: '保存修改' }).click();
  await page.getByRole('button', { name: '使用此模型' }).click();
  await leaveProviders(page);
  await send(page, '还在吗');
  // The earlier answer of this model is still in the chat. Waiting for the text alone would be met
  // by that one, so the new answer has to make it two.
  await expect(page.getByText('这里是 second-model。')).toHaveCount(2);
  // Header names ignore case in HTTP; the server's record has X-Team in lower case.
  expect(provider.questions.at(-1)).toMatchObject({ key: KEY, headers: { 'x-team': 'red' } });
  // Equality is meant: a copy of the key in a second place would fail here.
  expect(placesOf(application, [KEY])).toEqual(['secrets.yaml']);

  // New chats use it, so it cannot go yet.
  await openProviders(page);
  await card.getByRole('button').click();
  await page.getByRole('button', { name: '删除服务商' }).click();
  await expect(page.getByRole('button', { name: '确认删除' })).toBeHidden();
  await page.keyboard.press('Escape');
  await leaveProviders(page);
  // The change to second-model held for its own chat. A new chat still shows first-vision-model,
  // and the provider can go only after another one has been chosen here.
  await page.getByRole('button', { name: '新对话' }).click();
  await page.getByRole('button', { name: 'first-vision-model' }).click();
  await page.getByRole('menuitem', { name: '更换模型…' }).click();
  await choose(page, '服务商', 'Orvane Cloud');
  await page.getByRole('button', { name: '使用此模型' }).click();
  await expect(page.getByRole('button', { name: /^模型：/ })).toBeVisible();
  await openProviders(page);
  await card.getByRole('button').click();
  // The second half of a double click must not confirm the deletion: the button for that still has
  // to be there for the next step.
  await page.getByRole('button', { name: '删除服务商' }).dblclick();
  await page.getByRole('button', { name: '确认删除' }).click();
  await expect(card).toBeHidden();
  // The card counts as hidden behind the dialog already.
  await expect.poll(() => placesOf(application, [KEY])).toEqual([]);
});

test('the keyboard alone leads from the settings button to an answer by one’s own key', async () => {
  const { page } = application;
  // Presses Tab until `target` has the focus, at most 30 times. The focus is read before each
  // press, so a target that has it already costs no key and is not passed over.
  const tabTo = async (target: Locator) => {
    for (let count = 0; count < 30; count += 1) {
      if (await target.evaluate((element) => element === document.activeElement)) return;
      await page.keyboard.press('Tab');
    }
    // Reached only after the thirtieth Tab: it accepts a target that this last press has found,
    // and otherwise fails by naming the target.
    await expect(target).toBeFocused();
  };
  const press = (key: string) => page.keyboard.press(key);
  const type = (text: string) => page.keyboard.type(text);
  await expect(page.getByRole('textbox', { name: '消息' })).toBeFocused();
  await tabTo(accountButton(page));
  await press('Enter');
  const settings = page.getByRole('menuitem', { name: /^设置/ });
  await expect(page.getByRole('menuitem').first()).toBeFocused();
  // Reached from below: the entries above come with the answers of the service.
  await press('End');
  await expect(page.getByRole('menuitem').last()).toBeFocused();
  // Each round goes up one entry and gives the focus 200 ms to arrive. A failed check starts the
  // next round at once, so it does not matter how many entries lie below the settings.
  await expect(async () => {
    await press('ArrowUp');
    await expect(settings).toBeFocused({ timeout: 200 });
  }).toPass({ intervals: [0] });
  await press('Enter');
  await tabTo(page.getByRole('button', { name: '配置服务商' }));
  await press('Enter');
  await tabTo(page.getByRole('button', { name: '添加服务商' }));
  await press('Enter');
  // The dialog has placed the focus.
  await expect(page.getByRole('dialog').locator(':focus')).toBeVisible();
  await tabTo(page.getByLabel('显示名称'));
  await type('我的服务');
  // A single Tab, unlike `tabTo`, ties the order of the fields down: the address must follow the
  // name directly.
  await press('Tab');
  await type(provider.url);
  await tabTo(page.getByLabel('此服务商需要 API 密钥'));
  await press('Space');
  await press('Tab');
  await type(KEY);
  await press('Tab');
  await type('first-model');
  // Enter in the field of the models submits the form, and the focus must then wait on the button
  // that uses the model.
  await press('Enter');
  await expect(page.getByRole('button', { name: '使用此模型' })).toBeFocused();
  await press('Enter');
  await expect(page.getByText('已切换模型：我的服务 的 first-model')).toBeVisible();
  // From here on no Tab is pressed: each screen that closes must leave the focus where the next
  // key is needed, down to the message box.
  await expect(page.getByRole('button', { name: '返回', exact: true })).toBeFocused();
  await press('Enter');
  await expect(page.getByRole('tab', { name: '模型' })).toBeFocused();
  await press('Escape');
  await expect(page.getByRole('textbox', { name: '消息' })).toBeFocused();
  await type('你好');
  await press('Enter');
  await expect(page.getByText('这里是 first-model。')).toBeVisible();
});

// Each engine with the path its request must take and the way its body holds the picture. All
// three end in `/9j/`, with which a JPEG begins in Base64, although the file attached below is a
// PNG: the picture is converted before it is sent.
for (const [engine, path, image] of [
  ['兼容 OpenAI', '/v1/chat/completions', 'data:image/jpeg;base64,/9j/'],
  ['兼容 Anthropic', '/v1/messages', '"media_type":"image/jpeg","data":"/9j/'],
  ['兼容 Ollama', '/api/chat', '"images":["/9j/'],
] as const) {
  test(`${engine}：a model thinks, sees a picture, uses a tool and gets its result`, async () => {
    const { page } = application;
    await openProviders(page);
    await addProvider(page, provider, engine, '另一个服务');
    await page.getByRole('button', { name: '使用此模型' }).click();
    await leaveProviders(page);

    // The wait begins before the clicks, as the event could otherwise pass unnoticed; it is
    // awaited only after the click that opens the chooser.
    const chooser = page.waitForEvent('filechooser');
    await page.getByRole('button', { name: '添加', exact: true }).click();
    await page.getByRole('button', { name: '添加文件' }).click();
    await page.getByRole('button', { name: '本地文件' }).click();
    const buffer = await page.screenshot({ clip: { x: 0, y: 0, width: 40, height: 40 } });
    await (await chooser).setFiles({ name: '截图.png', mimeType: 'image/png', buffer });
    await expect(page.getByRole('button', { name: '发送' })).toBeEnabled();
    // The sum is left to the shell. 4000 + 711 gives 4711, which the command does not contain, so
    // finding it in the second question proves that the tool ran.
    const input = { command: 'echo $((4000 + 711))' };
    provider.replies = [
      { thinking: '先数一数。', call: { name: 'developer__shell', input } },
      { thinking: '数完了。', text: '一共四千多。' },
    ];
    await send(page, '有多少？');
    await page.getByRole('button', { name: '允许执行' }).click();
    await expect(page.getByText('一共四千多。')).toBeVisible();
    await page.getByRole('button', { name: '深度思考' }).click();
    await expect(page.getByText('数完了。')).toBeVisible();

    // The first question brings the picture; the second follows the tool call and brings its
    // result.
    const [first, second] = provider.questions;
    expect(first).toMatchObject({ path, model: 'first-vision-model', key: KEY });
    expect(first?.body).toContain(image);
    // The body is JSON text, in which the line end after the number is written as a backslash and
    // an n.
    expect(second?.body).toContain('4711\\n');
  });
}

test('a provider says what is wrong: its key, no answer, no models', async () => {
  const { page } = application;
  await openProviders(page);
  // Saves the OpenAI provider with `key`, its host pointing to the model server, and returns once
  // the choice of models is open. What that choice shows depends on `provider.models`, so a test
  // sets it before the call.
  const save = async (key: string) => {
    await page.getByTestId('provider-card-openai').getByRole('button').click();
    await page.getByLabel('OpenAI API Key').fill(key);
    await page.getByRole('button', { name: '显示 2 个选项' }).click();
    await page.getByLabel('OpenAI Host').fill(provider.url);
    await page.getByRole('button', { name: '保存' }).click();
    await expect(page.getByRole('heading', { name: '选择模型' })).toBeVisible();
  };
  await save('wrong-key');
  await expect(page.getByRole('alert')).toContainText(/API Key/);
  expect(await page.content()).not.toContain('wrong-key');
  await page.keyboard.press('Escape');

  provider.models = null;
  await save(KEY);
  await expect(page.getByRole('combobox', { name: '正在加载模型…' })).toBeDisabled();
  // With `null` as its models the server leaves the application waiting, and the alert comes only
  // when that gives up, hence the long timeout.
  await expect(page.getByRole('alert')).toContainText('没有响应', { timeout: 40_000 });
  await page.keyboard.press('Escape');

  // An empty list is an answer, unlike `null`: the user is told so and can still name a model by
  // hand.
  provider.models = [];
  await save(KEY);
  await expect(page.getByRole('alert')).toContainText('没有列出任何模型');
  await page.getByRole('combobox', { name: '选择模型' }).click();
  // A click needs a single match, so the list may offer nothing but the entry for a name of one's
  // own.
  await page.getByRole('option').click();
  await expect(page.getByLabel('自定义模型名称')).toBeFocused();
  await page.keyboard.type('hidden-model');
  await page.keyboard.press('Enter');
  await leaveProviders(page);
  await send(page, '你好');
  await expect(page.getByText('这里是 hidden-model。')).toBeVisible();

  // What it has got since is offered without setting it up again.
  provider.models = ['new-model'];
  await page.getByRole('button', { name: 'hidden-model' }).click();
  await page.getByRole('menuitem', { name: '更换模型…' }).click();
  await page.getByRole('combobox', { name: '选择模型' }).click();
  await expect(page.getByRole('option', { name: 'new-model' })).toBeVisible();
});

test('the conversation says why there is no answer, and keeps saying it', async () => {
  const { page } = application;
  await openProviders(page);
  await addProvider(page, provider, '兼容 OpenAI', '我的服务');
  await page.getByRole('button', { name: '使用此模型' }).click();
  await leaveProviders(page);
  // What the server does, with words from the reason shown for it. All reasons gather in one
  // conversation and each lookup allows one match only, so no text may fit two of them.
  const reasons: [ModelServer['replies'][number], string][] = [
    [{ breaksAfter: '这是前半句' }, '的连接中断了'],
    [{ page: '<!doctype html><h1>Welcome</h1>' }, '返回的不是模型服务的回答，请检查 API 地址'],
    [{ status: 401 }, '没有接受 API Key'],
    [{ status: 404 }, '没有这个地址或模型'],
    [{ text: '' }, '模型没有给出回答'],
  ];
  // The list is replaced in each round, so a second reply that was not needed cannot answer the
  // next message.
  for (const [reply, reason] of reasons) {
    // A silent model is asked once more.
    provider.replies = [reply, reply];
    await send(page, '你好');
    await expect(page.getByText(reason)).toBeVisible();
  }
  // A reload drops what the page held in memory; reasons found afterwards were kept with the
  // conversation.
  await page.reload();
  for (const [, reason] of reasons) await expect(page.getByText(reason)).toBeAttached();
});
