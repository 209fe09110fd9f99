import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type Cloud, startCloud } from '../../standins/cloud/server.ts';
import { switchAccount } from './accountSwitch.ts';

const folder = mkdtempSync(join(tmpdir(), 'orvane-account-'));
let now = Date.now();
let cloud: Cloud;
let account: typeof import('./accountSession.ts');
let signIn: typeof import('./signIn.ts');
let client: typeof import('./serviceClient.ts');

// This is all that the client asks of the platform; the service is the real stand-in.
vi.mock('electron', () => ({
  app: { isPackaged: false, getPath: () => folder },
  safeStorage: {
    setUsePlainTextEncryption: () => undefined,
    isEncryptionAvailable: () => true,
    encryptString: (text: string) => Buffer.from(text).reverse(),
    decryptString: (bytes: Buffer) => Buffer.from(bytes).reverse().toString(),
  },
}));

beforeAll(async () => {
  cloud = await startCloud({ now: () => now, playPhone: false });
  vi.stubEnv('ORVANE_SERVICE_ORIGIN', cloud.origin);
  vi.stubEnv('ORVANE_WECHAT_ORIGIN', cloud.origin);
  account = await import('./accountSession.ts');
  signIn = await import('./signIn.ts');
  client = await import('./serviceClient.ts');
});
afterAll(async () => {
  await cloud.stop();
  rmSync(folder, { recursive: true });
});

async function control(path: string, body?: object): Promise<{ answer?: string }> {
  const reply = await fetch(`${cloud.origin}/__control/${path}`, {
    method: body ? 'POST' : 'GET',
    headers: { 'X-Control-Key': cloud.controlKey },
    ...(body ? { body: JSON.stringify(body) } : {}),
  });
  return ((await reply.json()) as { data: { answer?: string } }).data ?? {};
}

async function passwordSignIn(password: string, read = (digits: string) => digits) {
  const { id } = await signIn.fetchCaptcha();
  const digits = read((await control('captcha')).answer ?? '');
  return signIn.signInWithPassword('demo', password, { id, answer: digits }, await deviceId());
}

const deviceId = () => account.readDeviceId();

async function store(result: Awaited<ReturnType<typeof passwordSignIn>>): Promise<void> {
  await account.enqueueSessionWrite(() => account.saveSession(result.session));
}

test('a password sign-in brings a key, the chat models and a session that lasts', async () => {
  const result = await passwordSignIn('orvane-demo');
  await store(result);
  const profile = await account.withAccountSession(account.fetchAccountProfile);
  expect({ models: result.models, url: result.apiUrl, profile }).toEqual({
    models: ['nemotron-demo', 'orvane-demo', 'orvane-demo-lite', 'orvane-demo-max'],
    url: cloud.origin,
    profile: expect.objectContaining({ username: 'demo', balance: 2_000 }),
  });
});

test.each([
  ['letters for digits', 'orvane-demo', () => '12a4', '请输入四位验证码'],
  ['a wrong captcha', 'orvane-demo', (digits: string) => reverseDigits(digits), '验证码不正确。'],
  ['a wrong password', 'wrong', undefined, '账号或密码不正确。'],
])('%s is refused with a text for the user', async (_case, password, read, text) => {
  await expect(passwordSignIn(password, read)).rejects.toThrow(text);
});

test.each([
  ['/orvane/account/login', { data: {} }, '该账号需要额外验证，请在管理后台完成验证后重试'],
  ['/api/token/search', { success: false }, 'Orvane 服务返回 HTTP 200'],
  ['/orvane/models/catalog.json', { version: 1, models: [] }, '该账号还没有可用的对话模型'],
])('a sign-in ends when %s answers %j', async (path, answer, text) => {
  cloud.disturbNext(path, { answer: { status: 200, text: JSON.stringify(answer) } });
  await expect(passwordSignIn('orvane-demo')).rejects.toThrow(text);
});

test('a key that was switched off is replaced; without a catalogue only known families count', async () => {
  const former = await passwordSignIn('orvane-demo');
  cloud.state.tokenOfKey(former.apiKey)!.token.status = 2;
  cloud.disturbNext('/orvane/models/catalog.json', { answer: { status: 503, text: '' } });
  const { apiKey, models } = await passwordSignIn('orvane-demo');
  expect(apiKey).not.toBe(former.apiKey);
  expect(models).toEqual(['nemotron-demo']);
});

/** Four digits that differ from the given ones in every place. */
function reverseDigits(digits: string): string {
  return digits.replaceAll(/\d/g, (digit) => String(9 - Number(digit)));
}

test('ten requests that meet an expired token share one renewal', async () => {
  await store(await passwordSignIn('orvane-demo'));
  now += 2 * 3_600_000;
  const renewals = vi.spyOn(cloud.state, 'renew');
  const names = await Promise.all(
    Array.from({ length: 10 }, async () => {
      const profile = await account.withAccountSession(account.fetchAccountProfile);
      return profile?.username;
    }),
  );
  expect({ names: new Set(names), renewals: renewals.mock.calls.length }).toEqual({
    names: new Set(['demo']),
    renewals: 1,
  });
});

const signedInName = async () =>
  (await account.withAccountSession(account.fetchAccountProfile))?.username;

test('without the service it is still known whose session is stored, also after a renewal', async () => {
  const { session, storageId } = await passwordSignIn('orvane-demo');
  await account.saveSession({ ...session, owner: storageId });
  now += 2 * 3_600_000;
  expect(await signedInName()).toBe('demo');
  const { localOwnerId } = await import('./owner.ts');
  const ask = vi.spyOn(globalThis, 'fetch');
  expect([await localOwnerId(), ask.mock.calls]).toEqual([storageId, []]);
  ask.mockRestore();
});

test('a request that is refused after the renewal goes on with the new token', async () => {
  await store(await passwordSignIn('orvane-demo'));
  now += 2 * 3_600_000;
  cloud.disturbNext('/api/user/self', { meanwhile: signedInName });
  expect(await signedInName()).toBe('demo');
});

test('a refused request never goes on as whoever signed in meanwhile', async () => {
  await store(await passwordSignIn('orvane-demo'));
  now += 2 * 3_600_000;
  cloud.disturbNext('/api/user/self', {
    meanwhile: async () => {
      await store(await passwordSignIn('orvane-demo'));
      switchAccount('another');
    },
  });
  await expect(signedInName()).rejects.toMatchObject({ status: 401 });
});

test('an area answers its own account, refuses too much, and never quotes the token', async () => {
  const token = (await passwordSignIn('orvane-demo')).session.accessToken;
  const ask = (name: string, data = {}) =>
    client.workbenchRequest(token, name, 'workbench', 'models', data);
  expect(await ask('demo')).toMatchObject({ spaceId: null, blocked: false });
  await expect(ask('demo-editor')).rejects.toMatchObject({ status: 403 });
  await expect(ask('demo', { text: ' '.repeat(200_000) })).rejects.toThrow('提交内容过长');
  const start = '长'.repeat(160);
  const text = JSON.stringify({ message: start + token + start });
  cloud.disturbNext('/orvane/workbench', { answer: { status: 400, text } });
  const refusal = { message: `${start}***${'长'.repeat(7)}` };
  await expect(ask('demo')).rejects.toMatchObject(refusal);
  const refused = JSON.stringify({ success: false, message: start + token + start });
  cloud.disturbNext('/orvane/library', { answer: { status: 200, text: refused } });
  const download = client.workbenchDownload(token, 'demo', 'library', 'download', {});
  await expect(download).rejects.toMatchObject(refusal);
});

test.each([
  ['https://cloud.example/path', true, 'https://cloud.example'],
  ['http://127.0.0.1:47320', false, 'http://127.0.0.1:47320'],
  ['http://127.0.0.1:47320', true, null],
  ['http://cloud.example', false, null],
  ['https://lin:secret@cloud.example', false, null],
])('the service at %s (packaged: %s) is %s', async (text, packaged, origin) => {
  const { parseServiceOrigin } = await import('./serviceOrigin.ts');
  expect(parseServiceOrigin(text, packaged)).toBe(origin);
});

test.each([
  'https://elsewhere.example/cgi-bin/showqrcode?ticket=a',
  '/api/status?ticket=a',
  '/cgi-bin/showqrcode?ticket=%73ecret',
])('no code is fetched from %s', async (address) => {
  const { href } = new URL(address, cloud.origin);
  const picture = signIn.fetchWeChatQrImage(href, 'secret', new AbortController().signal);
  await expect(picture).rejects.toThrow('微信二维码链接无效');
});

test('signing out of a replaced session keeps the newer one', async () => {
  const former = await passwordSignIn('orvane-demo');
  const newer = await passwordSignIn('orvane-demo');
  await store(newer);
  await account.logoutLocally(former.session.accessToken);
  expect(account.hasSessionFile()).toBe(true);
  await account.logoutLocally(newer.session.accessToken);
  expect(account.hasSessionFile()).toBe(false);
});

test('a phone signs the window in, and a new start ends the former code', async () => {
  const { WeChatLoginAttempts } = await import('./weChatLogins.ts');
  const logins = new WeChatLoginAttempts(async ({ apiKey, apiUrl, models, username }) => {
    return { apiKey, apiUrl, models, username };
  });
  const { image } = await logins.start(1, await deviceId());
  const before = await logins.poll(1, true);
  await control('wechat', { status: 'confirmed' });
  const after = await logins.poll(1, true);
  expect({ image: image.slice(0, 22), before, after, ended: await logins.poll(1, true) }).toEqual({
    image: 'data:image/png;base64,',
    before: { status: 'pending' },
    after: { status: 'authorized', account: expect.objectContaining({ username: 'wx_demo' }) },
    ended: { status: 'expired' },
  });
});
