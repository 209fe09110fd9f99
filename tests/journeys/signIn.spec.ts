import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, type Page, test } from '@playwright/test';
import type { CloudState } from '../../standins/cloud/state.ts';
import {
  accountButton,
  type Application,
  chooseInAccountMenu,
  listFiles,
  newestCaptcha,
  sendSignInForm,
  signIn,
  startApplication,
} from './application.ts';
import { placesOf } from './processes.ts';

const HOUR_MS = 3_600_000;

let application: Application;
/** How far the clock of the service is ahead. */
let aheadMs = 0;

test.beforeEach(async () => {
  // The variable outlives a test, so a clock moved forward by one must be set back for the next.
  aheadMs = 0;
  // `now` reads `aheadMs` at each call, which lets a test move the clock while the application
  // runs.
  application = await startApplication({ cloud: { now: () => Date.now() + aheadMs } });
});
test.afterEach(() => application.stop());

const signInScreen = (page: Page) => page.getByRole('heading', { name: '登录 Orvane' });

/** Nothing sends a usage count afterwards but the test itself. */
async function signInUncounted(page: Page): Promise<void> {
  await page.getByLabel('分享使用次数').uncheck();
  await signIn(application, page);
}

/** Everything the service hands out from now on that nobody else may see. */
function noteSecrets(state: CloudState): string[] {
  // The caller gets this very array and it goes on growing, so a later search also covers secrets
  // issued after a restart. Anything handed out before the wrapping is missing.
  const secrets: string[] = [];
  // Bound because the original is called below without its object and would otherwise lose `this`.
  const login = state.login.bind(state);
  state.login = (...args) => {
    const given = login(...args);
    secrets.push(given.accessToken, given.refreshCookie);
    return given;
  };
  const keyOfToken = state.keyOfToken.bind(state);
  state.keyOfToken = (token) => {
    const key = keyOfToken(token);
    secrets.push(key);
    return key;
  };
  return secrets;
}

test('a new user signs in, gets an answer, and is still signed in the next day', async () => {
  const { cloud, page } = application;
  const lin = { username: 'lin', password: 'Pferd-Heftklammer-4711' };
  cloud.state.createAccount(lin.username, lin.password);
  const secrets = noteSecrets(cloud.state);

  const field = (name: string) => page.getByLabel(name, { exact: true });
  // Gives four digits that cannot be right: '0042' becomes '9957' and '9990' becomes '0009'. The
  // two add up to the odd number 9999, so they are never equal.
  const wrong = (right: string) => String(9999 - Number(right)).padStart(4, '0');
  await sendSignInForm(application, page, lin, wrong);
  await expect(page.getByRole('alert')).toHaveText('验证码不正确。');
  // After a wrong captcha the password stays and only the captcha has to be typed again; after the
  // failed logins below the password is emptied.
  await expect(field('密码')).toHaveValue(lin.password);
  await expect(field('验证码')).toBeFocused();
  // Both answers have status 502. The first is no JSON and gets a general text; the second carries
  // a message, which is shown as it is.
  for (const [answer, text] of [
    ['<html>Bad gateway</html>', '暂时无法连接 Orvane，请检查网络后重试'],
    ['{"message":"账号已停用。"}', '账号已停用。'],
  ] as const) {
    cloud.disturbNext('/orvane/account/login', { answer: { status: 502, text: answer } });
    await sendSignInForm(application, page, lin);
    await expect(page.getByRole('alert')).toHaveText(text);
    await expect(field('密码')).toHaveValue('');
    await expect(field('密码')).toBeFocused();
  }

  await signIn(application, page, lin);
  await listFiles(page);
  // The password and all secrets noted so far are looked for together, and only this one file may
  // hold any of them.
  expect(placesOf(application, [lin.password, ...secrets])).toEqual(['secrets.yaml']);

  aheadMs = 24 * HOUR_MS;
  await application.restart();
  await expect(application.page.getByRole('main')).toBeVisible();
  await expect(signInScreen(application.page)).toBeHidden();
  // Searched again because the array may have gained secrets since the restart.
  expect(placesOf(application, [lin.password, ...secrets])).toEqual(['secrets.yaml']);

  // Signing out starts the application anew, so the click is handed to `relaunch`, and
  // `application.page` is read afresh afterwards.
  await application.relaunch(async () => {
    await chooseInAccountMenu(application.page, '退出登录');
    await application.page.getByRole('button', { name: '已保存，退出登录' }).click();
  });
  await expect(signInScreen(application.page)).toBeVisible();
  expect(placesOf(application, [lin.password, ...secrets])).toEqual([]);
});

test('a change of the password signs out, and is no failure', async () => {
  const { cloud, page } = application;
  await signInUncounted(page);
  const text = JSON.stringify({ success: true, data: { reauth: true } });
  // The service reports success together with `reauth`. The caller must get that as a result and
  // not as an error, while the session is already gone.
  cloud.disturbNext({ area: 'profile', action: 'password' }, { answer: { status: 200, text } });
  const seen = await page.evaluate(async () => [
    await window.desktopBridge.orvaneProfile('demo', 'password', {}),
    await window.desktopBridge.orvaneHasSession(),
  ]);
  expect(seen).toEqual([{ result: { reauth: true } }, false]);
});

test('the key goes also when the window that changed the password does not remove it', async () => {
  const { cloud, page } = application;
  const secrets = noteSecrets(cloud.state);
  await signInUncounted(page);
  // Waits until the model is named, as its disappearance at the end would otherwise prove nothing.
  await expect(page.getByText('nemotron-demo')).toBeVisible();

  // The window is closed as soon as the core has signed out; another one stays.
  const second = await application.nextWindow(() =>
    page.evaluate(() => window.desktopBridge.createChatWindow()),
  );
  await expect(accountButton(second)).toContainText('demo');
  const change = { currentPassword: 'orvane-demo', password: 'second-password' };
  // Calls the bridge directly, so none of the steps that the page would take after a change of
  // password are run.
  await second.evaluate(
    (data) => window.desktopBridge.orvaneProfile('demo', 'password', data),
    change,
  );
  await second.close();
  await expect.poll(() => placesOf(application, secrets)).toEqual([]);
  // The model that new chats have lost is no longer named for them.
  await expect(async () => {
    await page.evaluate(() => window.dispatchEvent(new Event('focus')));
    expect(await page.getByText('nemotron-demo').count()).toBe(0);
  }).toPass();
});

test('a key that outlived its session goes at the next start', async () => {
  const secrets = noteSecrets(application.cloud.state);
  await signInUncounted(application.page);
  expect(placesOf(application, secrets)).toEqual(['secrets.yaml']);
  // Only the session is deleted; the key stays in its file, which is the state that the next start
  // has to clear up.
  rmSync(join(application.folder, 'config/Orvane/orvane-session.bin'));
  await application.restart();
  await expect(signInScreen(application.page)).toBeVisible();
  // Polled, because the sign-in screen may appear before the key has been removed.
  await expect.poll(() => placesOf(application, secrets)).toEqual([]);
});

test('whoever was signed out by the service can sign out and in again', async () => {
  await signIn(application, application.page);
  await expect(accountButton(application.page)).toContainText('demo');
  // After 31 days the service no longer accepts the session. Signing out must still work, or the
  // user could not get back to the sign-in screen.
  aheadMs = 31 * 24 * HOUR_MS;
  await application.relaunch(async () => {
    await chooseInAccountMenu(application.page, '退出登录');
    await application.page.getByRole('button', { name: '已保存，退出登录' }).click();
  });
  await signIn(application, application.page);
});

test('a phone signs in whoever has no account yet', async () => {
  const { cloud, page } = application;
  await signInScreen(page).waitFor();
  const second = await application.nextWindow(() =>
    page.evaluate(() => window.desktopBridge.createChatWindow({})),
  );
  await signInScreen(second).waitFor();
  await page.getByRole('button', { name: '微信扫码注册' }).click();
  await page.getByAltText('Sorvel AI 公众号登录二维码').waitFor();
  // 'scanned' only changes the text on the screen; 'confirmed' completes the sign-in.
  for (const status of ['scanned', 'confirmed']) {
    await fetch(`${cloud.origin}/__control/wechat`, {
      method: 'POST',
      headers: { 'X-Control-Key': cloud.controlKey },
      body: JSON.stringify({ status }),
    });
    if (status === 'scanned') await expect(page.getByText('已扫码，正在登录…')).toBeVisible();
  }
  await expect(signInScreen(page)).toBeHidden();
  await expect(signInScreen(second), 'the other window goes on, too').toBeHidden();
  await listFiles(page);
});

test('the key of a former account is never used for the next one', async () => {
  const { cloud, page } = application;
  const former = noteSecrets(cloud.state);
  await signInUncounted(page);
  // `filter` makes a copy, so keys issued later, such as those of the next account, do not get
  // into this list.
  const formerKeys = former.filter((secret) => secret.startsWith('sk-'));

  // Another account takes over while a call for the former one is under way.
  const { id } = await page.evaluate(() => window.desktopBridge.orvaneCaptcha());
  const captcha = { id, answer: await newestCaptcha(cloud) };
  // `meanwhile` runs while the call for 'demo' is held up, so the other account signs in between
  // its request and its answer.
  cloud.disturbNext(
    { area: 'profile', action: 'usage-count' },
    {
      meanwhile: () =>
        page.evaluate(
          (read) => window.desktopBridge.orvaneSignIn('demo-editor', 'orvane-demo', read),
          captcha,
        ),
    },
  );
  const slow = await page.evaluate(() =>
    window.desktopBridge.orvaneProfile('demo', 'usage-count', {}),
  );
  // The answer belongs to an account that is no longer the current one, so the caller gets an
  // error in its place.
  expect(slow).toEqual({ error: '账号已变化，请重新打开工作台。', status: 403 });

  // The window went away before the agent had the new key: the sign-in does not count.
  await page.reload();
  await expect(signInScreen(page)).toBeVisible();
  expect(placesOf(application, formerKeys)).toEqual([]);

  // The agent cannot take the key.
  const config = join(application.folder, 'config/Orvane/agent/config/config.yaml');
  const text = readFileSync(config, 'utf8');
  // Makes the file invalid YAML. The original text is kept to be put back before the sign-in that
  // should succeed.
  writeFileSync(config, `${text}\n  : [`);
  const editor = { username: 'demo-editor', password: 'orvane-demo' };
  await sendSignInForm(application, page, editor);
  await expect(page.getByRole('alert')).toContainText('配置文件 config.yaml');
  writeFileSync(config, text);
  await page.reload();
  await signIn(application, page, editor);
  await listFiles(page);
  const users = ['demo', 'demo-editor'].map((name) => cloud.state.findAccount(name)!);
  // Usage is booked to the account whose key was used. The one message sent must count for
  // 'demo-editor', and 'demo' must have none.
  expect(users.map((user) => cloud.state.usageOf(user).length > 0)).toEqual([false, true]);
});

test('what the next user of the computer writes at once stays theirs', async () => {
  await signIn(application, application.page);
  await chooseInAccountMenu(application.page, '退出登录');
  const confirm = application.page.getByRole('button', { name: '已保存，退出登录' });
  await application.relaunch(() => confirm.click());
  // Taken only after the relaunch, which replaces the page.
  const { page, cloud } = application;
  /** Every reading of the profile takes a second. */
  const slowDown = (): void =>
    cloud.disturbNext('/api/user/self', {
      // A disturbance holds for one request, so it sets up the next before it sleeps; otherwise
      // only the first reading would be slow.
      meanwhile: () => {
        slowDown();
        return sleep(1_000);
      },
    });
  slowDown();
  await sendSignInForm(application, page, { username: 'demo-editor', password: 'orvane-demo' });
  const textBox = page.getByRole('textbox', { name: '消息', exact: true });
  // Typed while the profile is still being read. Once the account's name has arrived, the text
  // must still be there.
  await textBox.fill('第一句话');
  await expect(accountButton(page)).toContainText('demo-editor');
  await expect(textBox).toHaveValue('第一句话');
});

test('whoever loses the keyring with the session signs in again', async () => {
  await signIn(application, application.page);
  const keyring = join(application.folder, 'config/Orvane/development-key');
  // Replaces the key under which the session was stored, so the next start cannot read it. The new
  // sign-in must then work and lead to a usable agent.
  writeFileSync(keyring, Buffer.alloc(32, 'another key').toString('base64'));
  await application.restart();
  await signIn(application, application.page);
  await listFiles(application.page);
});
