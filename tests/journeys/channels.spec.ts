/*
 * Takes messaging accounts through their connection in one journey, against doubles of the remote
 * services. The doubles start first, because their settings become part of the environment of the
 * application. The credentials read from the doubles serve twice: to connect with, and at the end
 * as texts that may not turn up in what the application kept or printed.
 */
import { mkdirSync } from 'node:fs';
import { expect, test } from '@playwright/test';
import { settingsOf, startDouble } from '../../standins/services/services.ts';
import { createWeChat } from '../../standins/services/weChat.ts';
import { createWeCom, createWeComFiles } from '../../standins/services/weCom.ts';
import { signIn, startApplication } from './application.ts';
import { askPublishing, installBrowser, openedLinks } from './officeServices.ts';
import { readFiles } from './processes.ts';

test('channel accounts are connected by credentials and by scan, and their secrets stay sealed', async () => {
  const weChat = await startDouble(createWeChat());
  const weCom = await startDouble(createWeCom());
  const services = [weChat, weCom, await startDouble(createWeComFiles())];
  const browser = test.info().outputDir;
  mkdirSync(browser, { recursive: true });
  const env = { ...settingsOf(services), PATH: installBrowser(browser) };
  const application = await startApplication({ env });
  try {
    const { page } = application;
    await signIn(application, page);
    const ask = (operation: string, data: object = {}) => askPublishing(page, operation, data);

    const { appId, secret } = weChat.double;
    const errmsg = 'invalid ip 203.0.113.7, not in whitelist';
    // The first connect must fail and pass on the address from `errmsg`; the second, with the same
    // credentials, must succeed.
    weChat.disturbNext('/cgi-bin/stable_token', { answer: { body: { errcode: 40164, errmsg } } });
    expect((await ask('connect', { appId, secret })).error).toContain('203.0.113.7');
    expect(await ask('connect', { appId, secret })).toHaveProperty('result');
    expect(await ask('status')).toMatchObject({ result: { account: appId, state: 'connected' } });

    const scan = await application.nextWindow(() => ask('scanBegin', { platform: 'wechat' }));
    const button = scan.getByRole('link', { name: '完成授权' });
    await expect(button).toBeVisible();
    // Kept to show that the link about the scope leaves this window where it was, with the button
    // still in reach.
    const address = scan.url();
    await scan.getByRole('link', { name: '了解授权范围' }).click();
    await expect(button).toBeVisible();
    expect(scan.url()).toBe(address);
    await button.click();
    await expect(scan.getByRole('heading', { name: '授权完成' })).toBeVisible();
    expect(await ask('scanStatus', { platform: 'wechat' })).toMatchObject({
      result: { configured: true, accounts: [{ name: '示例科技服务号' }] },
    });

    const { corpId, agentId, secret: appSecret } = weCom.double;
    expect(await ask('wecomConnect', { corpId, agentId, secret: appSecret })).toMatchObject({
      result: { configured: true },
    });
    // `corpId` names the account, so this download depends on the connect before it.
    const download = { account: corpId, kind: 'driveDownload', user: 'lin', file: 'demo-visit' };
    expect(await ask('wecomResource', download)).toMatchObject({
      result: { base64: expect.any(String) },
    });

    expect(await ask('openPortal', { channel: 'douyin' })).toEqual({ result: { opened: true } });
    // Polled, since the answer may come before the link is recorded. Comparing the whole list also
    // rules out further links.
    await expect.poll(() => openedLinks(browser)).toEqual(['https://creator.douyin.com/']);

    const kept = readFiles(application.folder);
    // The output is searched like one more file. Comparing filtered lists makes a failure show
    // which file holds the secret.
    kept.push({ name: 'output', text: application.output() });
    for (const text of [secret, appSecret, 'access_token=']) {
      expect(kept.filter((file) => file.text.includes(text))).toEqual([]);
    }
  } finally {
    await application.stop();
    await Promise.all(services.map(({ stop }) => stop()));
  }
});
