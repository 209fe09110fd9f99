/*
 * Runs startAgentServer against a fake agent whose conduct each test sets with behave before it
 * calls start. The tests follow a healthy start up to its cleanup, failing starts and their
 * messages, the masking of secrets, and the clearing of old diagnostics files. They share one
 * folder, one secret and one log; the name given to start picks the subfolder for diagnostics, so
 * a test that reads its files needs a name of its own.
 */
import { mkdirSync, readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { livingProcesses } from '../lib/childProcesses.ts';
import { describeAgentExit } from './agentHealth.ts';
import { startAgentServer } from './agentServer.ts';
import { probePinnedStatus } from './certificatePins.ts';
import type { FakeAgentBehaviour } from './testing/fakeAgent.ts';
import { useFakeAgent } from './testing/useFakeAgent.ts';

const { folder, behave } = useFakeAgent();
const secret = 'the secret of this run';
/**
 * Not emptied between tests, so a check for leaked secrets also covers the lines of earlier
 * starts.
 */
const logged: string[] = [];
const logger = {
  info: (...values: unknown[]) => void logged.push(values.join(' ')),
  error: (...values: unknown[]) => void logged.push(values.join(' ')),
};
const start = (name: string, env = {}) =>
  startAgentServer({
    serverSecret: secret,
    dir: folder,
    tls: true,
    env,
    loginShellPath: null,
    isPackaged: false,
    logger,
    diagnosticsDir: join(folder, name),
  });

test('an agent server starts, answers, keeps running while it talks, and stops', async () => {
  // The delay makes the first probes fail, so the start has to keep trying; the noise checks that
  // much output does not block the server.
  behave({ startsAfterMs: 150, noisy: true });
  const server = await start('healthy');
  const port = Number(new URL(server.acpUrl).port);
  for (let i = 0; i < 3; i += 1) {
    // Each answer waits for much output, and a single probe has little time.
    await expect.poll(() => probePinnedStatus(port, server.certFingerprint)).toEqual({ ok: true });
  }
  await server.cleanup();
  // Both are needed: the server reports its exit, and no child process is left behind.
  expect([server.hasExited(), livingProcesses().size]).toEqual([true, 0]);

  const [name = ''] = readdirSync(join(folder, 'healthy'));
  const text = readFileSync(join(folder, 'healthy', name), 'utf8');
  // The file is named after its attempt. SIGTERM shows that cleanup ended the process, not the
  // process itself.
  expect(JSON.parse(text)).toMatchObject({
    attemptId: name,
    acpUrl: `wss://127.0.0.1:${port}/acp?token=REDACTED`,
    healthCheckSucceeded: true,
    childExitSignal: 'SIGTERM',
  });
  expect(text + logged.join('\n')).not.toContain(secret);
});

test.each<{ behaviour: FakeAgentBehaviour; told: RegExp }>([
  {
    behaviour: { exitsWith: 3, complains: 'the port is taken' },
    told: /^Orvane 本地服务启动失败。本地服务已退出。 错误码 0x00000003 Stderr: the port is taken\n诊断日志 \//,
  },
  { behaviour: { lies: true }, told: /^Orvane 本地服务启动失败。本地服务证书指纹校验失败。\n/ },
  {
    behaviour: { startsAfterMs: 20_000, complains: "thread 'main' panicked at x" },
    told: /Stderr: thread 'main' panicked at x\n/,
  },
])('a start that fails says why and leaves no process: $behaviour', async ({ behaviour, told }) => {
  // In the last case the agent would need 20 seconds to start, but its panic line ends the wait
  // early. In the first, exit code 3 has to show up as 0x00000003, followed by the error output.
  behave(behaviour);
  await expect(start('failed')).rejects.toThrow(told);
  expect(livingProcesses().size).toBe(0);
});

test('keys that an agent server complains about are written nowhere', async () => {
  const env = {
    OPENAI_API_KEY: 'sk-1234567890',
    ORVANE_KNOWLEDGE_BRIDGE: '/tmp/x.sock|abcdef0123',
  };
  // Three kinds of secret in one line: the server's own, a key from env, and the second half of
  // the bridge's value, which is masked apart from its address.
  behave({ exitsWith: 1, complains: `refused: ${secret}, sk-1234567890, abcdef0123` });
  // A start that succeeds gives an empty text, a failed one its message, so the message is
  // searched for secrets as well.
  const failure = await start('keys', env).then(() => '', String);
  const [name = ''] = readdirSync(join(folder, 'keys'));
  const written = readFileSync(join(folder, 'keys', name), 'utf8') + failure + logged.join('\n');
  expect(written).toContain('refused: ***, ***, ***');
  expect(written).not.toMatch(/sk-1234567890|abcdef0123|the secret/);
});

test('only the newest diagnostics files are kept', async () => {
  const logs = join(folder, 'many');
  mkdirSync(logs);
  for (let day = 1; day <= 25; day += 1) {
    // Odd days get one name and even days the other, so both kinds of file must be counted
    // together.
    const name = join(logs, `${day % 2 ? 'nimbrel-serve' : 'orvane-service'}-startup-${day}.json`);
    writeFileSync(name, '{}');
    // utimesSync takes seconds, so each file is one day newer than the one before. Age has to come
    // from this time, as all files were really written at once.
    utimesSync(name, day * 86_400, day * 86_400);
  }
  behave({ exitsWith: 1 });
  // The start is meant to fail; it still writes its diagnostics file, and that is when old ones
  // are cleared.
  await start('many').catch(() => {});
  // The new file's name does not fit the pattern and reads as 0. What remains is that file and the
  // 20 newest old ones, days 6 to 25; days 1 to 5 are gone.
  const kept = readdirSync(logs).map((name) => Number(/-startup-(\d+)\.json/.exec(name)?.[1] ?? 0));
  expect(kept.toSorted((a, b) => a - b)).toEqual([
    0,
    ...Array.from({ length: 20 }, (_, i) => i + 6),
  ]);
});

// The rows cover an end by signal, no details at all, and a Windows code given as a negative
// number.
test.each([
  [null, 'SIGKILL', '退出信号 SIGKILL'],
  [null, null, ''],
  [-1073741515, null, '本地服务缺少必要组件。请使用最新完整安装包覆盖安装。 错误码 0xC0000135'],
])('exit code %s and signal %s read "%s"', (code, signal, text) => {
  expect(describeAgentExit({ code, signal })).toBe(text);
});
