import { backendLostMessage } from '../../../shared/backendLost.ts';
import { createStore } from '../../lib/store.ts';
import type { AcpClient } from './acpClient.ts';
import { buildAcpConnection, connectionLost, openSocketStream } from './acpClient.ts';
import { getAgentAnswer, toAgentError } from './agentErrors.ts';
import type { NimbrelAcpClient } from './agentMethods.ts';
import { desktopBridge } from '../bridge.ts';
import { anyMap, checkAnswer, z } from '../records/zod.ts';

const INITIALIZE_LIMIT_MS = 10_000;
/** Programs that were asleep need a moment, too. */
const SIGN_OF_LIFE_LIMIT_MS = 5_000;
const BACKOFF_BASE_MS = 500;
const BACKOFF_CAP_MS = 30_000;

const initializeResponseRecord = z.looseObject({
  agentCapabilities: z.looseObject({ _meta: anyMap.nullish() }).nullish(),
});
export type InitializeResponse = z.infer<typeof initializeResponseRecord>;

interface AcpConnectionRecord {
  readonly client: AcpClient;
  readonly initializeResponse: InitializeResponse;
}

/** What an MCP app may ask of the chat that shows it. */
export const mcpHostCapabilities = {
  openLinks: {},
  serverTools: {},
  serverResources: {},
  logging: {},
  message: { text: {} },
};

let current: AcpConnectionRecord | undefined;
/** The attempt, or run of attempts, that callers wait for. */
let inFlight: Promise<AcpConnectionRecord> | undefined;
/** Raised by every restart: an attempt begun under another number has been overtaken. */
let generation = 0;
/** Ends the pause before the next attempt, if there is one. */
let endPause: (() => void) | undefined;
const reconnecting = createStore(false);

/** The window's agent server, connected on first use; callers at the same time share one attempt. */
export async function getAcpClient(): Promise<AcpClient> {
  return (await connected()).client;
}

/** Asks the agent; a failure carries the agent's own text, or `failure` when it gave none. */
export async function askAgent<Answer>(
  failure: string,
  ask: (nimbrel: NimbrelAcpClient) => Promise<Answer>,
): Promise<Answer> {
  try {
    return await ask((await getAcpClient()).nimbrel);
  } catch (error) {
    throw toAgentError(error, failure);
  }
}

export async function getInitializeResponse(): Promise<InitializeResponse> {
  return (await connected()).initializeResponse;
}

/** Replaces the connection at once; does nothing when there is none. */
export function reconnectAcp(): void {
  restart('at once');
}

/** To be called after the computer's sleep: a connection that has outlived it goes on. */
export async function reconnectUnlessAnswered(): Promise<void> {
  const kept = current;
  if (kept && (await isAnswered(kept.client))) return;
  if (current === kept) reconnectAcp();
}

async function isAnswered({ connection }: AcpClient): Promise<boolean> {
  const silence = Promise.withResolvers<boolean>();
  const timer = setTimeout(() => silence.resolve(false), SIGN_OF_LIFE_LIMIT_MS);
  const answer = connection.agent.request('_nimbrel/unstable/ping', {}).then(
    () => true,
    // An agent that does not know the question has answered, too.
    (error: unknown) => getAgentAnswer(error) !== undefined,
  );
  const isAlive = await Promise.race([answer, silence.promise]);
  clearTimeout(timer);
  return isAlive;
}

export const isAcpReconnecting = (): boolean => reconnecting.get();

/** Calls `listener` with the new value on every change; returns the function that ends that. */
export function subscribeAcpReconnecting(listener: (isReconnecting: boolean) => void): () => void {
  return reconnecting.subscribe(() => listener(reconnecting.get()));
}

function connected(): Promise<AcpConnectionRecord> {
  if (current) return Promise.resolve(current);
  return inFlight ?? track(connectAcp(generation));
}

function track(attempt: Promise<AcpConnectionRecord>): Promise<AcpConnectionRecord> {
  inFlight = attempt;
  const forget = () => {
    if (inFlight === attempt) inFlight = undefined;
  };
  attempt.then(forget, forget);
  return attempt;
}

async function connectAcp(startedFor: number): Promise<AcpConnectionRecord> {
  const info = await desktopBridge.getAcpConnectionInfo();
  if (!info) throw new Error('ACP URL is not available');
  // Loaded only now, because what answers the agent also talks to it.
  const { createAcpClientHandlers } = await import('./agentRequests.ts');
  const handlers = createAcpClientHandlers(info.isManagedBackend);
  const client = buildAcpConnection(
    openSocketStream(info.acpUrl, (update) => handlers.sessionUpdate(update), {
      takesBytes: info.isManagedBackend,
    }),
    handlers,
  );
  try {
    const record = { client, initializeResponse: await initialize(client) };
    if (generation !== startedFor) throw overtaken();
    current = record;
    void client.connection.closed.then(() => {
      if (current === record) restart('after a pause');
    });
    return record;
  } catch (error) {
    client.connection.close(error);
    throw error;
  }
}

async function initialize({ connection }: AcpClient): Promise<InitializeResponse> {
  const timer = setTimeout(() => {
    connection.close(new Error(`ACP initialize timed out after ${INITIALIZE_LIMIT_MS}ms`));
  }, INITIALIZE_LIMIT_MS);
  try {
    const answer = await connection.agent.request<unknown>('initialize', {
      protocolVersion: 1,
      clientCapabilities: {
        elicitation: { form: {} },
        _meta: {
          nimbrel: {
            mcpHostCapabilities,
            customNotifications: true,
            recipeParameterRequests: true,
            // The agent answers in this language what the screens show as it stands.
            language: globalThis.document?.documentElement.lang,
          },
        },
      },
      clientInfo: { name: 'nimbrel-app', version: desktopBridge.getVersion() },
    });
    return checkAnswer('initialize', initializeResponseRecord, answer);
  } finally {
    clearTimeout(timer);
  }
}

function restart(start: 'at once' | 'after a pause'): void {
  if (!current && !inFlight) return;
  reconnecting.set(true);
  generation += 1;
  endPause?.();
  const startedFor = generation;
  const old = current;
  current = undefined;
  old?.client.connection.close(connectionLost());

  const run = start === 'at once' ? connectOrBackOff(startedFor) : reconnectWithBackoff(startedFor);
  const finish = () => {
    if (generation === startedFor) reconnecting.set(false);
  };
  track(run).then(finish, finish);
}

async function connectOrBackOff(startedFor: number): Promise<AcpConnectionRecord> {
  try {
    return await connectAcp(startedFor);
  } catch (error) {
    if (generation !== startedFor || isBackendLost(error)) throw error;
    return reconnectWithBackoff(startedFor);
  }
}

async function reconnectWithBackoff(startedFor: number): Promise<AcpConnectionRecord> {
  for (let attempt = 0; generation === startedFor; attempt += 1) {
    const limitMs = Math.min(BACKOFF_CAP_MS, BACKOFF_BASE_MS * 2 ** attempt);
    await pause(Math.floor(Math.random() * limitMs));
    if (generation !== startedFor) break;
    try {
      return await connectAcp(startedFor);
    } catch (error) {
      if (generation !== startedFor || isBackendLost(error)) throw error;
    }
  }
  throw overtaken();
}

function pause(ms: number): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, ms);
    endPause = () => {
      clearTimeout(timer);
      resolve();
    };
  });
}

const overtaken = () => new Error('ACP connection attempt is no longer current');

/** The text reaches the window inside a longer one. */
const isBackendLost = (error: unknown) =>
  error instanceof Error && error.message.includes(backendLostMessage);
