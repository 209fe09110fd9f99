import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, type Page, test } from '@playwright/test';
import { type Application, signIn, startApplication } from './application.ts';
import { type ModelServer, startModelServer } from './modelServer.ts';

const KEY = 'key-of-this-journey-4711';

let application: Application;
let provider: ModelServer;
test.beforeEach(async () => {
  [application, provider] = await Promise.all([startApplication(), startModelServer(KEY)]);
  await signIn(application, application.page);
});
test.afterEach(() => Promise.all([application.stop(), provider.stop()]));

async function openProviders(page: Page): Promise<void> {
  await page.getByRole('button', { name: '设置', exact: true }).click();
  await expect(page.getByRole('heading', { name: '模型服务商' })).toBeVisible();
}

async function addProvider(page: Page, engine: string, name: string): Promise<void> {
  await page.getByTestId('add-custom-provider-card').getByRole('button').click();
  await page.getByRole('combobox', { name: '接口类型' }).click();
  await page.getByRole('option', { name: engine }).click();
  await page.getByLabel('显示名称').fill(name);
  await page.getByLabel('API 地址').fill(provider.url);
  await page.getByLabel('此服务商需要 API 密钥').check();
  await page.getByLabel('API 密钥', { exact: false }).last().fill(KEY);
  await page.getByLabel('可用模型').fill('first-model, second-model');
  await page.getByRole('button', { name: '添加服务商' }).click();
}

/** Types into a closed list of choices, as a user does who knows the name. */
async function choose(page: Page, list: string, text: string): Promise<void> {
  await page.getByRole('combobox', { name: list }).focus();
  await page.keyboard.type(text);
  await page.keyboard.press('Enter');
}

const ask = async (page: Page, text: string) => {
  await page.getByRole('textbox', { name: '消息' }).fill(text);
  await page.keyboard.press('Enter');
};

/** Where a text lies in what the application has written; the files of the browser count too. */
function filesWith(text: string): string[] {
  const files = readdirSync(application.folder, { recursive: true, withFileTypes: true });
  return files
    .filter((entry) => entry.isFile())
    .filter((entry) => readFileSync(join(entry.parentPath, entry.name), 'latin1').includes(text))
    .map((entry) => entry.name);
}

test('a provider of one’s own: its key stays hidden, its models answer, then it goes', async () => {
  const { page } = application;
  await openProviders(page);
  await addProvider(page, '兼容 OpenAI', '我的服务');
  await expect(page.getByRole('heading', { name: '选择模型' })).toBeVisible();
  await page.getByRole('button', { name: '使用此模型' }).click();
  await page.getByRole('button', { name: '返回' }).click();

  await ask(page, '你好');
  await expect(page.getByText('这里是 first-model。')).toBeVisible();

  await page.getByRole('button', { name: 'first-model' }).click();
  await page.getByRole('menuitem', { name: '更换模型…' }).click();
  await choose(page, '选择模型', 'sec');
  await page.getByRole('button', { name: '使用此模型' }).click();
  await expect(page.getByRole('button', { name: 'second-model' })).toBeVisible();
  await ask(page, '你又是谁');
  await expect(page.getByText('这里是 second-model。')).toBeVisible();
  const asked = provider.questions.map(({ model, key }) => [model, key]);
  expect(asked).toContainEqual(['second-model', KEY]);

  await openProviders(page);
  const card = page.getByRole('listitem').filter({ hasText: '我的服务' });
  await card.getByRole('button').click();
  await expect(page.getByLabel('API 密钥', { exact: true })).toHaveValue('');
  expect(await page.content()).not.toContain(KEY);
  expect([filesWith(KEY), application.output().includes(KEY)]).toEqual([['secrets.yaml'], false]);

  // New chats use it, so it cannot go yet.
  await page.getByRole('button', { name: '删除服务商' }).click();
  await expect(page.getByRole('button', { name: '确认删除' })).toBeHidden();
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: '返回' }).click();
  await page.getByRole('button', { name: '新对话' }).click();
  await page.getByRole('button', { name: 'first-model' }).click();
  await page.getByRole('menuitem', { name: '更换模型…' }).click();
  await choose(page, '服务商', 'Orvane Cloud');
  await page.getByRole('button', { name: '使用此模型' }).click();
  await expect(page.getByRole('button', { name: /^模型：/ })).toBeVisible();
  await openProviders(page);
  await card.getByRole('button').click();
  await page.getByRole('button', { name: '删除服务商' }).click();
  await page.getByRole('button', { name: '确认删除' }).click();
  await expect(card).toBeHidden();
  expect(filesWith(KEY)).toEqual([]);
});

for (const [engine, path] of [
  ['兼容 Anthropic', '/v1/messages'],
  ['兼容 Ollama', '/api/chat'],
] as const) {
  test(`${engine}：a provider that speaks this interface answers`, async () => {
    const { page } = application;
    await openProviders(page);
    await addProvider(page, engine, '另一个服务');
    await page.getByRole('button', { name: '使用此模型' }).click();
    await page.getByRole('button', { name: '返回' }).click();
    await ask(page, '你好');
    await expect(page.getByText('这里是 first-model。')).toBeVisible();
    expect(provider.questions).toContainEqual({ path, model: 'first-model', key: KEY });
  });
}

test('a provider says what is wrong: its key, no answer, no models', async () => {
  const { page } = application;
  await openProviders(page);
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
  await expect(page.getByRole('alert')).toContainText('无法连接', { timeout: 20_000 });
  await page.keyboard.press('Escape');

  provider.models = [];
  await save(KEY);
  await choose(page, '选择模型', 'hidden-model');
  await page.getByRole('button', { name: '使用此模型' }).click();
  await page.getByRole('button', { name: '返回' }).click();
  await ask(page, '你好');
  await expect(page.getByText('这里是 hidden-model。')).toBeVisible();
});
