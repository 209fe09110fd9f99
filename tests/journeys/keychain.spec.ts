import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from '@playwright/test';
import { KEYRING_RETRIES, keyringMissing, startKeyring } from '../keyring.ts';
import { send, signIn, startApplication } from './application.ts';
import { startModelServer } from './modelServer.ts';
import { placesOf } from './processes.ts';
import { addProvider, leaveProviders, openProviders } from './providerScreens.ts';

const KEY = 'key-of-the-keychain-journey';

test.describe.configure({ retries: KEYRING_RETRIES });

test('a provider’s key lies in the keychain alone, over restarts and while it is locked', async () => {
  test.skip(keyringMissing !== undefined, keyringMissing);
  const [keyring, provider] = await Promise.all([startKeyring(), startModelServer(KEY)]);
  const { DBUS_SESSION_BUS_ADDRESS } = keyring.env;
  const application = await startApplication({
    env: { DBUS_SESSION_BUS_ADDRESS, NIMBREL_DISABLE_KEYRING: '' },
  });
  try {
    const root = join(application.folder, 'config/Orvane/agent');
    const secretsFile = join(root, 'config/secrets.yaml');
    const keys = async () => Object.values(await keyring.entries(root));
    /** The provider answers only to its key. */
    const ask = async () => {
      const before = provider.questions.length;
      await send(application.page, '你好');
      await expect.poll(() => provider.questions.length).toBeGreaterThan(before);
    };

    await signIn(application, application.page);
    await openProviders(application.page);
    await addProvider(application.page, provider, '兼容 OpenAI', '我的服务');
    await application.page.getByRole('button', { name: '使用此模型' }).click();
    await leaveProviders(application.page);
    await ask();
    expect([placesOf(application, [KEY]), existsSync(secretsFile)]).toEqual([[], false]);
    expect(await keys()).toContain(KEY);

    // An earlier version has left a key in a file.
    writeFileSync(secretsFile, 'OPENAI_API_KEY: key-of-an-earlier-version\n');
    await application.restart();
    await ask();
    await expect.poll(() => existsSync(secretsFile)).toBe(false);
    expect(placesOf(application, [KEY, 'key-of-an-earlier-version'])).toEqual([]);
    expect(await keys()).toContain('key-of-an-earlier-version');

    await keyring.lock();
    await application.restart();
    await send(application.page, '你好');
    await expect(application.page.getByText('正在等待系统钥匙串')).toBeVisible();
    await keyring.unlock();
    await ask();

    const { page } = application;
    await openProviders(page);
    const openAi = page.getByTestId('provider-card-openai');
    await openAi.getByRole('button').first().click();
    await expect(page.getByText('密钥安全地保存在系统钥匙串中')).toBeVisible();
    await page.getByRole('button', { name: '删除服务商' }).click();
    await page.getByRole('button', { name: '确认删除' }).click();
    await expect.poll(keys).not.toContain('key-of-an-earlier-version');
    expect(await keys()).toContain(KEY);
  } finally {
    await Promise.all([application.stop(), provider.stop()]);
    await keyring.stop();
  }
});
