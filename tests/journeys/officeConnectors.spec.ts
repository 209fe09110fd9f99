/*
 * Takes the office connectors through connecting, use, expiry, cancelling and disconnecting,
 * against local doubles of the services. Each test starts the application itself, plainly with
 * `start` or with a scripted model and an open chat with `startChat`; both set the shared
 * `application` and `stop` that the helpers and the cleanup rely on. Requests to the connectors go
 * through `ask`, `stateOf` polls for the state that follows, and `callTool` goes the whole way
 * from the model to the tool and back.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from '@playwright/test';
import { createOfficeTool } from '../../standins/services/officeTools/officeTool.ts';
import { settingsOf, startDouble } from '../../standins/services/services.ts';
import { createTencentDocs } from '../../standins/services/tencentDocs.ts';
import { isRunning } from '../isRunning.ts';
import {
  type Application,
  installExtension,
  send,
  signIn,
  startApplication,
} from './application.ts';
import { agree, askOffice, installBrowser, openedLinks, signInAs } from './officeServices.ts';
import { shownChat, startWorkspaceChat, type WorkspaceChat } from './workspaceChat.ts';

const TOKEN = 'orvane-demo-tencent-docs';
const PICTURE = Buffer.from('89504e470d0a1a0a0000000d49484452', 'hex');

async function startServices(folder: string) {
  return {
    tencentDocs: await startDouble(createTencentDocs()),
    feishu: await startDouble(await createOfficeTool('feishu', folder)),
    kdocs: await startDouble(await createOfficeTool('kdocs', folder)),
    wps365: await startDouble(await createOfficeTool('wps365', folder)),
  };
}

let folder: string;
let services: Awaited<ReturnType<typeof startServices>>;
let application: Application;
/**
 * Set by whichever of `start` and `startChat` a test uses, so a test has to call one of them
 * before it ends.
 */
let stop: () => Promise<void>;

test.beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'orvane-office-services-'));
  services = await startServices(folder);
});
// The application stops before the services it talks to, and the folder that the tools were
// created with goes last.
test.afterEach(async () => {
  await stop();
  for (const service of Object.values(services)) await service.stop();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * A function and not a constant, because the services and the folder are new for each test.
 */
const environment = (): NodeJS.ProcessEnv => ({
  ...settingsOf(Object.values(services)),
  PATH: installBrowser(folder),
});

async function start(env = environment()): Promise<void> {
  application = await startApplication({ env });
  stop = () => application.stop();
  await signIn(application, application.page);
  await expect(application.page.getByRole('textbox', { name: '消息' })).toBeVisible();
}

async function startChat(): Promise<WorkspaceChat> {
  const chat = await startWorkspaceChat(environment());
  // `ask` and `callTool` use the shared variable, so it has to point to the application of this
  // chat.
  ({ application } = chat);
  stop = () => chat.stop();
  await installExtension(application, 'orvane-channels');
  await chat.openChat('文档');
  return chat;
}

const ask = (operation: string, provider?: string, data: object = {}, username?: string) =>
  askOffice(application.page, operation, { ...(provider && { provider }), ...data }, username);

/**
 * Gives a polling expectation, not a state: the caller awaits a matcher on it, and the status is
 * asked for again until it matches.
 */
const stateOf = (provider: string, username = 'demo') =>
  expect.poll(async () => (await ask('officeStatus', undefined, {}, username)).result?.[provider]);

/** Has the model call a tool and the user allow it; answers what the model is told. */
async function callTool(
  { model }: WorkspaceChat,
  name: string,
  input: object,
  confirm?: string,
): Promise<string> {
  const { page } = application;
  // The count of questions so far goes into the text, so waiting for it cannot be satisfied by an
  // answer from an earlier call. The first call waits for 好了 0, a later one for a higher number.
  const said = `好了 ${model.questions.length}`;
  // Two replies are needed: the first asks for the tool, the second answers the request that
  // carries the tool's result.
  model.replies.push({ call: { name: `orvane-channels__${name}`, input } }, { text: said });
  await send(page, `第 ${model.questions.length} 步`);
  const approval = page.getByRole('region', { name: '访问审核' });
  await approval.getByRole('button', { name: '允许执行' }).click();
  if (confirm) await page.getByRole('button', { name: confirm }).click();
  await expect(shownChat(page).getByText(said)).toBeVisible();
  const { messages } = JSON.parse(model.questions.at(-1)!.body) as {
    messages: { role: string; content: string }[];
  };
  // The request holds the whole conversation, including results of earlier calls, so the last tool
  // message is the one that belongs to this call.
  return messages.findLast(({ role }) => role === 'tool')!.content;
}

test('Tencent Docs: a pasted token serves the agent until it is refused; the page gives another', async () => {
  const chat = await startChat();
  const { tencentDocs } = services;
  // Spaces inside a token are refused, while the space and line break around the next one are
  // tolerated, as pasting often brings them along.
  expect(await ask('officeConnect', 'tencent-docs', { token: 'a b c' })).toMatchObject({
    error: '请粘贴腾讯文档官方页面生成的个人 Token。',
  });
  await ask('officeConnect', 'tencent-docs', { token: ` ${TOKEN}\n` });
  await stateOf('tencent-docs').toEqual({ state: 'connected' });

  const document = { file_id: 'DWeek38Margin' };
  const call = { app: 'tencent-docs', operation: 'smartcanvas.read', parameters: document };
  expect(await callTool(chat, 'app_read', call)).toContain('毛利率 31.2%');
  const picture = chat.write('趋势.png', PICTURE);
  // Writing needs two consents: the approval in the chat, and then the box with 允许本次操作.
  const inserted = await callTool(
    chat,
    'app_write',
    { ...call, operation: 'insert_image', parameters: { ...document, local_file: picture } },
    '允许本次操作',
  );
  expect(JSON.parse(inserted)).toMatchObject({ verified: true });
  expect([...tencentDocs.double.images.values()]).toEqual([PICTURE]);

  // The connector learns of the revocation only through use: the next call fails, and after that
  // the state is expired.
  tencentDocs.double.revokeTokens();
  expect(await callTool(chat, 'app_read', call)).toContain('授权已失效');
  await stateOf('tencent-docs').toMatchObject({ state: 'expired' });

  await ask('officeAuthorize', 'tencent-docs');
  const pageRequest = () =>
    tencentDocs.requests.find(({ path }) => path === '/scenario/open-claw.html');
  await expect.poll(pageRequest).toBeDefined();
  // Confirming before the user has agreed on the page must not end the attempt;
  // `canConfirmAuthorization` stays true, so the later confirmation can succeed.
  const early = await ask('officeConfirmAuthorization', 'tencent-docs');
  expect(early.result?.['tencent-docs']).toMatchObject({
    message: expect.stringContaining('还未收到同意'),
    canConfirmAuthorization: true,
  });
  // The code comes from the page's own address, so the approval belongs to the attempt that the
  // application started.
  tencentDocs.double.approve(pageRequest()!.query.get('code')!);
  await ask('officeConfirmAuthorization', 'tencent-docs');
  await stateOf('tencent-docs').toEqual({ state: 'connected' });
  expect(await callTool(chat, 'app_read', call)).toContain('毛利率 31.2%');

  const log = readFileSync(join(application.folder, 'config/Orvane/logs/main.log'), 'utf8');
  expect(log + application.output()).not.toContain(TOKEN);
});

test('Feishu: its tool is fetched, checked and kept; a login can be cancelled; others see nothing', async () => {
  await start();
  const { feishu } = services;
  // Only the next download is spoiled. The connector has to notice the wrong content, and the
  // empty list of calls below shows that the tool was never run.
  feishu.disturbNext('/cli.zip', { answer: { body: 'another program' } });
  await ask('officeConnect', 'feishu');
  await stateOf('feishu').toEqual({
    state: 'error',
    message: '官方 CLI 下载或校验未完成，请检查网络后重试。',
  });
  expect(feishu.double.calls()).toEqual([]);

  await ask('officeConnect', 'feishu');
  await expect.poll(() => openedLinks(folder).length).toBe(1);
  const { pid, variables } = feishu.double.calls()[0]!;
  // The shell's own variables and PATH are left out; of the rest, the tool may see nothing but its
  // configuration folder.
  expect(variables.filter((name) => !/^(PATH|PWD|OLDPWD|SHLVL|_)$/.test(name))).toEqual([
    'LARKSUITE_CLI_CONFIG_DIR',
  ]);
  await ask('officeCancel', 'feishu');
  await stateOf('feishu').toEqual({ state: 'disconnected' });
  // Cancelling has to end the tool's process too, not just change the state that is shown.
  expect(isRunning(pid)).toBe(false);

  await ask('officeConnect', 'feishu');
  // Links are counted over the whole test. The cancelled attempt opened the first, so this one
  // goes on with 2 and 3, and the reconnection after `officeDisconnect` uses 4.
  await agree(folder, 2);
  await agree(folder, 3);
  await stateOf('feishu').toEqual({ state: 'connected' });

  await application.restart();
  await expect(application.page.getByRole('textbox', { name: '消息' })).toBeVisible();
  await stateOf('feishu').toEqual({ state: 'connected' });
  await ask('officeDisconnect', 'feishu');
  await stateOf('feishu').toEqual({ state: 'disconnected' });
  await ask('officeConnect', 'feishu');
  // The application was set up the first time, so only the login is left.
  await agree(folder, 4);
  await stateOf('feishu').toEqual({ state: 'connected' });
  // One request got the spoiled file and one the right one. The restart and the later connection
  // added none, so the tool was kept.
  expect(feishu.requests.filter(({ path }) => path === '/cli.zip')).toHaveLength(2);

  await signInAs(application, 'demo-editor');
  await stateOf('feishu', 'demo-editor').toEqual({ state: 'disconnected' });
});

test('WPS: both kinds of account serve the agent, and another user cannot take the login of KDocs', async () => {
  const chat = await startChat();
  const openPage = async (provider: string, step: string, count: number) => {
    // Waiting for the named step first keeps the test from opening the page of the step before.
    await stateOf(provider).toMatchObject({ message: expect.stringContaining(step) });
    const open = async () => (await ask('officeOpenAuthorization', provider)).error;
    // Opening can still fail just after the message appears, so it is tried until no error comes
    // back.
    await expect.poll(open).toBeUndefined();
    await agree(folder, count);
  };
  await ask('officeConnect', 'kdocs');
  await openPage('kdocs', '账号授权', 1);
  await stateOf('kdocs').toEqual({ state: 'connected' });
  await ask('officeConnect', 'wps365');
  // WPS 365 takes two steps, configuration and then login. Its links are 2 and 3 because KDocs, in
  // the same folder, used the first.
  await openPage('wps365', '应用配置', 2);
  await openPage('wps365', '账号授权', 3);
  await stateOf('wps365').toEqual({ state: 'connected' });

  const parameters = { keyword: '预算' };
  const call = { app: 'wps365', operation: 'drive_search', parameters };
  expect(await callTool(chat, 'app_read', call)).toContain('年度预算');
  const personal = {
    app: 'kdocs',
    operation: 'read_document',
    parameters: { document: 'kdocPrices' },
  };
  expect(await callTool(chat, 'app_read', personal)).toContain('标准版每年 1200 元');

  await signInAs(application, 'demo-editor');
  // The login made by the first user is still there, so the second one gets an error instead of a
  // connection to someone else's account.
  await ask('officeConnect', 'kdocs', {}, 'demo-editor');
  await stateOf('kdocs', 'demo-editor').toMatchObject({
    state: 'error',
    message: expect.stringContaining('已绑定另一个 Orvane 账号'),
  });
});

test('without doubles the tools for Windows are refused elsewhere', async () => {
  // The empty environment replaces the default one, so no settings of the doubles are passed. The
  // expected message presumes a machine other than Windows x64.
  await start({});
  await ask('officeConnect', 'feishu');
  await stateOf('feishu').toEqual({
    state: 'error',
    message: '此本地连接器当前支持 Windows x64。',
  });
});
