import { createServer, type Server } from 'node:https';
import { once } from 'node:events';
import { realpathSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { app, dialog, session, shell } from 'electron';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { createCertificate } from '../../agent-server/server/certificate.ts';
import type { ExternalBackendSetting } from '../../shared/settings.ts';
import { contentSecurityPolicy } from '../app/contentSecurityPolicy.ts';
import { endAllProcesses, livingProcesses } from '../lib/childProcesses.ts';
import { configureLog } from '../lib/log.ts';
import { readSettings, updateSettings } from '../settings/settings.ts';
import { hasPinnedCertificate, installCertificateVerifier } from './certificatePins.ts';
import { prepareWindowBackend } from './chatWindowBackends.ts';
import { backendLeases } from './leases.ts';
import { useFakeAgent } from './testing/useFakeAgent.ts';

const { folder, behave } = useFakeAgent();
app.setPath('userData', folder);
configureLog(folder, true);
vi.stubEnv('SHELL', '/bin/true');

const quit = vi.spyOn(app, 'quit').mockReturnValue();
const openPath = vi.spyOn(shell, 'openPath').mockResolvedValue('');
const ask = vi.spyOn(dialog, 'showMessageBox');
/** What the user chooses in the next box. */
const choose = (response: number) =>
  ask.mockResolvedValueOnce({ response, checkboxChecked: false });

beforeEach(() => void vi.clearAllMocks());

afterAll(async () => {
  const exit = vi.spyOn(process, 'exit').mockReturnValue(undefined as never);
  app.exit();
  await vi.waitFor(() => expect(exit).toHaveBeenCalled(), 30_000);
  exit.mockRestore();
});

function useExternal(setting: Partial<ExternalBackendSetting>): void {
  updateSettings((settings) => {
    settings.externalNimbreld = { enabled: true, url: '', secret: 'secret', ...setting };
  });
}

test('a window gets an agent server of its own, also after a failed start', async () => {
  behave({ exitsWith: 1 });
  const closeWindow = vi.fn(() => {
    expect(ask).not.toHaveBeenCalled();
    return true;
  });
  const start = () => prepareWindowBackend({ dir: folder }, readSettings());
  choose(0);
  expect(await prepareWindowBackend({ dir: folder }, readSettings(), closeWindow)).toEqual({
    next: 'run again',
  });
  expect(closeWindow).toHaveBeenCalledTimes(1);
  // The user has closed the window: nobody waits for the server.
  expect(await prepareWindowBackend({ dir: folder }, readSettings(), () => false)).toEqual({
    next: 'quit',
  });
  expect(ask).toHaveBeenCalledTimes(1);
  choose(1);
  expect(await start()).toEqual({ next: 'quit' });
  expect(openPath.mock.calls).toEqual([[join(folder, 'logs', 'startup')]]);
  expect(quit).toHaveBeenCalledTimes(1);
  expect(ask.mock.calls[0]?.[0]).toMatchObject({
    title: 'Orvane 启动失败',
    detail: expect.stringContaining(`诊断日志 ${join(folder, 'logs', 'startup')}`),
    buttons: ['重试', '查看启动日志', '退出'],
    cancelId: 2,
  });

  // Windows would lock it: nobody could rename or delete the project.
  behave({ keepsFree: realpathSync(folder) });
  const prepared = await start();
  expect(prepared).toMatchObject({ next: 'open window', workingDir: folder, external: null });
  expect([livingProcesses().size, hasPinnedCertificate('127.0.0.1')]).toEqual([1, true]);
  if (prepared.next === 'open window') await backendLeases.cleanupLease(prepared.lease);
  expect([livingProcesses().size, hasPinnedCertificate('127.0.0.1')]).toEqual([0, false]);
});

test('a window whose folder is gone works in the home folder', async () => {
  const prepared = await prepareWindowBackend({ dir: join(folder, 'gone') }, readSettings());
  expect(prepared).toMatchObject({ next: 'open window', workingDir: homedir() });
  if (prepared.next === 'open window') await backendLeases.cleanupLease(prepared.lease);
});

test.each<{
  case: string;
  setting?: Partial<ExternalBackendSetting>;
  environment?: Record<string, string>;
  box: { title: string; message: string; detail: unknown };
}>([
  {
    case: 'the environment names no secret',
    environment: { NIMBREL_EXTERNAL_BACKEND: '1' },
    box: {
      title: 'External Backend Misconfigured',
      message: 'The external backend environment is invalid.',
      detail: expect.stringContaining('NIMBREL_SERVER__SECRET_KEY must be set'),
    },
  },
  {
    case: 'a fingerprint stands beside an http address',
    setting: { url: 'http://127.0.0.1:1', certFingerprint: 'AB:CD' },
    box: {
      title: 'External Backend Misconfigured',
      message: 'Certificate fingerprint requires an HTTPS external backend URL.',
      detail: 'Use an https:// URL or remove the configured certificate fingerprint.',
    },
  },
  {
    case: 'the address is no base address',
    setting: { url: 'https://127.0.0.1:1/acp' },
    box: {
      title: 'External Backend Misconfigured',
      message: 'The external backend URL is invalid.',
      detail: 'External ACP backend URL must be the base URL before /acp',
    },
  },
])('when $case, the user may switch to a local server or quit', async ({ setting, ...given }) => {
  const { environment = {}, box } = given;
  for (const [name, value] of Object.entries(environment)) vi.stubEnv(name, value);
  useExternal(setting ?? {});
  const fromSettings = setting !== undefined;
  choose(0);
  expect(await prepareWindowBackend({}, readSettings())).toEqual({
    next: fromSettings ? 'run again' : 'quit',
  });
  expect(ask.mock.calls[0]?.[0]).toMatchObject({
    ...box,
    buttons: fromSettings ? ['Disable External Backend & Retry', 'Quit'] : ['Quit'],
  });
  expect(readSettings().externalNimbreld.enabled).toBe(!fromSettings);
  for (const name of Object.keys(environment)) vi.stubEnv(name, '');
});

test('an external server is held to its certificate for as long as it is used', async () => {
  // The desktop's network stack works only while its Chromium runs.
  await app.whenReady();
  installCertificateVerifier([session.defaultSession]);
  const [right, changed] = [createCertificate(), createCertificate()];
  const server: Server = createServer(right, ({ url, headers }, response) => {
    const accepted = headers['x-secret-key'] === 'secret' ? 406 : 401;
    response.writeHead(url === '/status' ? 200 : accepted).end();
  });
  afterAll(() => void server.close());
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const host = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  useExternal({
    url: `https://${host}`,
    certFingerprint: right.fingerprint,
    workingDir: ' /project ',
  });

  const prepared = await prepareWindowBackend({ dir: folder }, readSettings());
  expect(prepared).toMatchObject({
    next: 'open window',
    secret: 'secret',
    workingDir: '/project',
    lease: { acpUrl: `wss://${host}/acp?token=secret`, isManagedBackend: false },
  });
  const policy = () => contentSecurityPolicy({ enabled: false, url: '', secret: '' });
  expect(policy()).toContain(` wss://${host}`);
  if (prepared.next === 'open window') await backendLeases.cleanupLease(prepared.lease);
  expect(policy()).not.toContain(host);

  server.setSecureContext(changed);
  server.closeAllConnections();
  choose(1);
  expect(await prepareWindowBackend({}, readSettings())).toEqual({ next: 'quit' });
  expect(ask.mock.calls[0]?.[0]).toMatchObject({
    title: 'External Backend Unreachable',
    message: `Could not connect to external backend at https://${host}`,
    detail: expect.stringContaining('Reachable: net::ERR_CERT'),
  });
  expect(hasPinnedCertificate('127.0.0.1')).toBe(false);
  useExternal({ enabled: false });
});

test('quitting while a server starts ends it without a question', async () => {
  behave({ startsAfterMs: 600_000 });
  const prepared = prepareWindowBackend({}, readSettings());
  await expect.poll(() => livingProcesses().size).toBe(1);
  app.emit('will-quit');
  await endAllProcesses();
  expect(await prepared).toEqual({ next: 'quit' });
  expect([livingProcesses().size, ask.mock.calls.length]).toEqual([0, 0]);
});
