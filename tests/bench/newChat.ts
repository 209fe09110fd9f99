/**
 * What the application's own extensions cost a new agent server and its first chat: with all that
 * are on after a sign-in and with connectors, beside the same with files, shell and memory alone.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { startAgentServer } from '../../main/agent-host/agentServer.ts';
import { extensionConfigToNimbrelExtension } from '../../renderer/agent/extensions/extensions.ts';
import { syncBuiltinExtensions } from '../../renderer/shell/config/builtinExtensions.ts';
import { AgentWindow } from '../agentWindow.ts';
import { inTime, measure, median, report } from '../measures.ts';

const ROUNDS = 11;
/** Nobody has written a first message sooner. */
const TYPING_MS = 1_500;
const folder = mkdtempSync(join(tmpdir(), 'new-chat-bench-'));

/** These are on once their account or connector is there. */
const later = ['orvane-image', 'orvane-channels', 'orvane-sorvel'];
/**
 * Each entry decides from an extension's name and its own default whether it is switched on. "all"
 * also switches on those in `later`, even where their default is off; "few" ignores the default
 * altogether.
 */
const setups = {
  all: (name: string, byDefault: boolean) => byDefault || later.includes(name),
  few: (name: string) => name === 'developer' || name === 'memory',
};
type Setup = keyof typeof setups;

/**
 * Starts a server whose root folder belongs to the setup, so what configure stores there is found
 * again by the later servers of the same setup. The caller has to call stop, which closes the
 * window before the server is cleaned up.
 */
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
      ORVANE_KNOWLEDGE_BRIDGE: `${join(folder, 'bridge.sock')}|secret`,
      ORVANE_SERVICE_ORIGIN: 'https://cloud.orvane.invalid',
      ORVANE_TOOLS_FOLDER: join(import.meta.dirname, '..', '..', 'src', 'bin'),
    },
    loginShellPath: null,
    isPackaged: false,
    logger: { info: () => {}, error: console.error },
  });
  // Taken before the window connects, so the figure holds the server's start alone.
  const startMs = performance.now() - began;
  const window = new AgentWindow(server.acpUrl);
  await window.open();
  const stop = () => {
    window.close();
    return server.cleanup();
  };
  /** What its main thread has worked so far, whatever else the machine does. */
  const workedMs = () =>
    process.platform === 'linux'
      ? parseInt(readFileSync(`/proc/${server.process.pid}/schedstat`, 'utf8'), 10) / 1e6
      : NaN;
  return { startMs, window, workedMs, stop };
}

/**
 * Runs a server only to store the extensions in the setup's root folder, and stops it before
 * anything is measured. Each extension handed to add is stored in both setups; only its enabled
 * flag differs.
 */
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

async function untilFirstWords(window: AgentWindow, workedMs: () => number): Promise<number[]> {
  const before = workedMs();
  const known = window.messages.length;
  let answer: Promise<unknown> | undefined;
  const time = await measure(async () => {
    // The prompt is deliberately not awaited here: the clock has to stop at the first new message,
    // not at the end of the answer. Creating the session counts towards the time.
    answer = window.prompt(await window.newSession(folder), '1 + 1');
    await window.until(() => window.messages.length > known);
  });
  // Read before the rest of the answer is awaited, so that both figures end at the first words.
  // Waiting afterwards keeps this answer out of the next chat's figures.
  const worked = workedMs() - before;
  await answer;
  return [time, worked];
}

/**
 * Gives six numbers in a fixed order: start, first chat and next chat, each as elapsed time
 * followed by processor time. The names in the report are matched to them by position.
 */
async function measureRound(setup: Setup): Promise<number[]> {
  const { startMs, window, workedMs, stop } = await start(setup);
  const chat = () => inTime('the first words', untilFirstWords(window, workedMs));
  // Processor time is read before the pause. Work done during the pause counts in neither figure,
  // as each chat takes a new starting value.
  const started = [startMs, workedMs()];
  await sleep(TYPING_MS);
  const times = [...started, ...(await chat()), ...(await chat())];
  await stop();
  return times;
}

try {
  // The two setups can be configured side by side because each has its own root folder. The rounds
  // below run one after another, so that the servers don't compete while they are timed.
  const configured = Promise.all([configure('all'), configure('few')]);
  await inTime('the agent server to take the extensions', configured);
  const rounds: Record<Setup, number[]>[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    rounds.push({ all: await measureRound('all'), few: await measureRound('few') });
  }
  // Doubles each name to match the order of measureRound: index 2 is the first chat's time and
  // index 3 its processor time.
  const names = [
    'start to healthy',
    'first chat to first words',
    'next chat to first words',
  ].flatMap((name) => [name, `${name}, processor time`]);
  for (const [index, name] of names.entries()) {
    const of = (setup: Setup) => median(rounds.map((times) => times[setup][index] ?? NaN));
    // Outside Linux workedMs gives NaN, so the processor time lines are left out there.
    if (Number.isNaN(of('all'))) continue;
    report(`${name}, all default extensions`, of('all'), 'ms', { reference: of('few') });
  }
} finally {
  rmSync(folder, { recursive: true, force: true });
}
