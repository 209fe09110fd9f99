/**
 * How long a new agent server, the first words of an answer, a long answer and a long conversation
 * take, from the application's side. Build the agent server first. Prints one JSON line for each
 * figure.
 */
import { spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type AgentServerHandle, startAgentServer } from '../../main/agent-host/agentServer.ts';
import { AgentWindow } from '../agentWindow.ts';
import { inTime, measure, median, report } from '../measures.ts';

/**
 * Each figure is the median of this many rounds. The count is odd, so a single middle round
 * decides and one slow outlier does not shift it.
 */
const ROUNDS = 9;
const CHUNKS = 20_000;
const MESSAGES = 5_000;

/**
 * Every server here shares this folder, and sessions use it as their working directory. It is
 * empty only for the first start; later ones meet whatever earlier servers left.
 */
const folder = mkdtempSync(join(tmpdir(), 'agent-bench-'));

/**
 * Entries in `env` are spread last, so a caller can add to the data root or override it. Info
 * messages are dropped to keep them out of the JSON lines.
 */
function start(env: Record<string, string> = {}): Promise<AgentServerHandle> {
  return startAgentServer({
    serverSecret: 'secret',
    tls: true,
    dir: folder,
    env: { NIMBREL_PATH_ROOT: join(folder, 'data'), ...env },
    loginShellPath: null,
    isPackaged: false,
    logger: { info: () => {}, error: console.error },
  });
}

async function openWindow({ acpUrl }: AgentServerHandle): Promise<AgentWindow> {
  const window = new AgentWindow(acpUrl);
  await window.open();
  return window;
}

async function measureStart(): Promise<void> {
  const starts: number[] = [];
  const bareStarts: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    // A bare Node process runs in each round beside the server, so a busy machine slows both.
    // `spawnSync` returns after the exit, so this time covers the whole life of that process.
    bareStarts.push(await measure(() => spawnSync(process.execPath, ['-e', ''])));
    let server: AgentServerHandle | undefined;
    // The assignment carries the handle out of the timed callback, which leaves the cleanup below
    // unmeasured. Cleaning up before the next round keeps two servers from running at once.
    starts.push(await measure(async () => (server = await start())));
    await server?.cleanup();
  }
  report('start to healthy', median(starts), 'ms');
  report(
    'start to healthy, to a start of Node alone',
    median(starts) / median(bareStarts),
    'ratio',
  );
}

async function measureFirstWords(server: AgentServerHandle): Promise<void> {
  const window = await openWindow(server);
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    const session = await window.newSession(folder);
    // Counted before the prompt goes out, so messages from earlier rounds cannot end the wait at
    // once.
    const known = window.messages.length;
    const answer = window.prompt(session, '1 + 1');
    times.push(await measure(() => window.until(() => window.messages.length > known)));
    // The rest of the answer is awaited outside the measurement; otherwise it would run into the
    // next round.
    await answer;
  }
  window.close();
  report('prompt to first words of the demo model', median(times), 'ms');
}

/** A model that answers every request with the same long stream, as fast as it can. */
async function startModel(): Promise<{ url: string; stop: () => void }> {
  const event = (delta: object, finish: string | null = null) =>
    `data: ${JSON.stringify({ choices: [{ index: 0, delta, finish_reason: finish }] })}\n\n`;
  // Built once, before the server listens, so that a request costs the model a single write. The
  // content adds up to 20,000 times 5, or 100,000 characters.
  const answer =
    event({ content: 'word ' }).repeat(CHUNKS) + event({}, 'stop') + 'data: [DONE]\n\n';
  const server = createServer((_request, response) => {
    response.writeHead(200, { 'Content-Type': 'text/event-stream' }).end(answer);
  });
  // Port 0 lets the system pick a free port, which is known only after `listening`.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const address = server.address();
  if (typeof address !== 'object' || !address) throw new Error('No port');
  return { url: `http://127.0.0.1:${address.port}`, stop: () => server.close() };
}

async function measureLongAnswer(): Promise<void> {
  const model = await startModel();
  const server = await start({
    OPENAI_API_KEY: 'key',
    OPENAI_HOST: model.url,
    NIMBREL_PROVIDER: 'openai',
    NIMBREL_MODEL: 'bench',
  });
  const window = await openWindow(server);
  const session = await window.newSession(folder);
  const time = await measure(() => window.prompt(session, 'Talk'));
  const [part] = window.messages.at(-1)?.content ?? [];
  // An answer cut short would pass for a fast one, so the text must have exactly 100,000
  // characters, all in the first part of the last message.
  if (part?.type !== 'text' || part.text.length !== CHUNKS * 'word '.length) {
    throw new Error('The answer did not arrive whole');
  }
  window.close();
  await server.cleanup();
  model.stop();
  // `time` is in milliseconds: 20,000 chunks in 4,000 ms make 5,000 per second.
  report('chunks from the model to the window', (CHUNKS / time) * 1_000, 'per second');
}

function residentMegabytes({ process: { pid } }: AgentServerHandle): number {
  // The `=` after `rss` suppresses the header, so the output is a bare number of kilobytes;
  // 204,800 becomes 200 MB.
  const { stdout } = spawnSync('ps', ['-o', 'rss=', '-p', String(pid)], { encoding: 'utf8' });
  return Number(stdout) / 1_024;
}

async function measureLongConversation(server: AgentServerHandle): Promise<void> {
  const conversation = Array.from({ length: MESSAGES }, (_, index) => ({
    role: index % 2 ? 'assistant' : 'user',
    created: 1_790_000_000 + index,
    content: [{ type: 'text', text: `Message ${index}. `.repeat(20) }],
  }));
  // Read before the import, so that the difference to the last figure includes taking the
  // conversation in as well as loading it nine times.
  const before = residentMegabytes(server);
  const importer = await openWindow(server);
  const input = JSON.stringify({ name: 'Long', working_dir: folder, conversation });
  const { sessionId } = await importer.nimbrel.sessionImport_unstable({ input });
  importer.close();
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    // A new window each round starts without the messages of the previous load, which the exact
    // count below relies on.
    const window = await openWindow(server);
    times.push(await measure(() => window.load(sessionId, folder)));
    if (window.messages.length !== MESSAGES) throw new Error('Messages are missing');
    window.close();
  }
  report(`loading ${MESSAGES} messages from the agent server`, median(times), 'ms');
  report('memory of an agent server', before, 'MB');
  report(`the same after loading ${MESSAGES} messages`, residentMegabytes(server), 'MB');
}

try {
  await inTime('an agent server to start', measureStart());
  // This server serves two measurements in turn. It is gone before the long answer, which needs a
  // server with its own provider settings.
  const server = await start();
  await inTime('the demo model to answer', measureFirstWords(server));
  await inTime('a long conversation to load', measureLongConversation(server));
  await server.cleanup();
  await inTime('the end of a long answer', measureLongAnswer());
} finally {
  rmSync(folder, { recursive: true, force: true });
}
