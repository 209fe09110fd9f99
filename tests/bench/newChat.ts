/**
 * What the application's own extensions cost a new agent server and its first chat: with all that
 * are on after a sign-in, beside the same with files, shell and memory alone.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startAgentServer } from '../../main/agent-host/agentServer.ts';
import { extensionConfigToNimbrelExtension } from '../../renderer/agent/extensions/extensions.ts';
import { syncBuiltinExtensions } from '../../renderer/shell/config/builtinExtensions.ts';
import { AgentWindow } from '../agentWindow.ts';
import { measure, median, report } from '../measures.ts';

const ROUNDS = 11;
const folder = mkdtempSync(join(tmpdir(), 'new-chat-bench-'));

const setups = {
  all: (name: string, byDefault: boolean) => byDefault || name === 'orvane-image',
  few: (name: string) => name === 'developer' || name === 'memory',
};
type Setup = keyof typeof setups;

async function start(setup: Setup) {
  const began = performance.now();
  const server = await startAgentServer({
    serverSecret: 'secret',
    tls: true,
    dir: folder,
    env: {
      NIMBREL_PATH_ROOT: join(folder, setup),
      // Nothing waits for these two before a tool is called.
      ORVANE_CHANNELS_BRIDGE: `${join(folder, 'bridge.sock')}|secret`,
      ORVANE_SERVICE_ORIGIN: 'https://cloud.orvane.invalid',
      ORVANE_TOOLS_FOLDER: join(import.meta.dirname, '..', '..', 'src', 'bin'),
    },
    loginShellPath: null,
    isPackaged: false,
    logger: { info: () => {}, error: console.error },
  });
  const startMs = performance.now() - began;
  const window = new AgentWindow(server.acpUrl);
  await window.open();
  const stop = () => {
    window.close();
    return server.cleanup();
  };
  return { startMs, window, stop };
}

async function configure(setup: Setup): Promise<void> {
  const { window, stop } = await start(setup);
  const add: Parameters<typeof syncBuiltinExtensions>[1] = async (name, config, byDefault) => {
    const extension = extensionConfigToNimbrelExtension(config);
    const enabled = setups[setup](name, byDefault);
    await window.nimbrel.configExtensionsAdd_unstable({ extension, enabled });
  };
  await syncBuiltinExtensions([], add, 'win32');
  await stop();
}

async function untilFirstWords(window: AgentWindow): Promise<number> {
  const known = window.messages.length;
  let answer: Promise<unknown> | undefined;
  const time = await measure(async () => {
    answer = window.prompt(await window.newSession(folder), '1 + 1');
    await window.until(() => window.messages.length > known);
  });
  await answer;
  return time;
}

async function measureRound(setup: Setup): Promise<number[]> {
  const { startMs, window, stop } = await start(setup);
  const times = [startMs, await untilFirstWords(window), await untilFirstWords(window)];
  await stop();
  return times;
}

try {
  await Promise.all([configure('all'), configure('few')]);
  const rounds: Record<Setup, number[]>[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    rounds.push({ all: await measureRound('all'), few: await measureRound('few') });
  }
  const names = ['start to healthy', 'first chat to first words', 'next chat to first words'];
  for (const [index, name] of names.entries()) {
    const of = (setup: Setup) => median(rounds.map((times) => times[setup][index] ?? NaN));
    report(`${name}, all default extensions`, of('all'), 'ms', { reference: of('few') });
  }
} finally {
  rmSync(folder, { recursive: true, force: true });
}
