import { randomUUID } from 'node:crypto';
import { dirname } from 'node:path';
import { type AgentApp, RequestError, agent } from '@agentclientprotocol/sdk/unstable';
import type { WebSocket } from 'ws';
import { z } from 'zod';
import { isExtensionRecord } from '../config/records.ts';
import { isObject } from '../../shared/jsonObject.ts';
import { copyKnownFiles } from '../extensions/developer/knownFiles.ts';
import { decodeRecipe } from '../recipes/recipe.ts';
import type { RecipeLibrary } from '../recipes/recipeLibrary.ts';
import { startRecipe } from '../recipes/startRecipe.ts';
import type { JobRunner } from '../schedules/jobRunner.ts';
import type { Client, ClientMethodTable, ExtensionRecord } from '../contracts.ts';
import { promptParts } from '../sessions/prompt.ts';
import { toSessionInfo } from '../sessions/sessionInfo.ts';
import type { Session, SessionMode, SessionStore, SessionType } from '../sessions/sessionStore.ts';
import { type Opened, type Sessions, isSessionMode } from '../sessions/sessions.ts';
import { openClientSocket } from './clientSocket.ts';
import { speakLanguage, translateAll } from '../texts/translate.ts';
import { toRequestError } from './errors.ts';

const OWN_METHODS = '_nimbrel/unstable/';
/** What the windows of the application call themselves; any other program gets `acp`. */
const sessionTypes = new Map<string | undefined, SessionType>([
  ['nimbrel-desktop', 'user'],
  ['nimbrel-app', 'app'],
]);
/** The first page comes quickly; whoever reads on wants the rest. */
const FIRST_PAGE_SIZE = 50;
const PAGE_SIZE = 500;

export interface AgentServices {
  sessions: Sessions;
  store: SessionStore;
  library: RecipeLibrary;
  runner: JobRunner;
  methods: ClientMethodTable;
}

const modeNames: Record<SessionMode, string> = {
  approve: '每步审批',
  smart_approve: '智能审批',
  auto: '完全访问',
};

function modesOf(currentModeId: SessionMode) {
  const availableModes = Object.entries(modeNames).map(([id, name]) => ({ id, name }));
  return { currentModeId, availableModes };
}

function openedReply({ session, extensionResults, runsElsewhere }: Opened) {
  const { mode, workingDir, recipe, recipeValues } = session;
  return {
    modes: modesOf(mode),
    _meta: {
      extensionResults,
      workingDir,
      ...(recipe && { recipe, userRecipeValues: recipeValues }),
      ...(runsElsewhere && { runsElsewhere }),
    },
  };
}

/** These methods answer descriptions and reasons of this program's own. */
const TOLD_IN_ANSWERS = /^(?:providers|local-inference|dictation|session\/live-voice)\//;

const initializeMeta = z.object({ nimbrel: z.object({ language: z.string() }) });
const newSessionMeta = z.object({
  client: z.string().optional(),
  enabledExtensions: z.array(z.custom<ExtensionRecord>(isExtensionRecord)).optional(),
  scheduledJobId: z.string().optional(),
  recipeId: z.string().optional(),
  recipeDeeplink: z.string().optional(),
  recipeParameterScopeId: z.string().optional(),
});
const listMeta = z.object({
  types: z.array(z.string()).default(['user', 'scheduled', 'acp']),
  query: z.string().optional(),
  archived: z.boolean().optional(),
});
const loadMeta = z.object({ batches: z.boolean().default(false) });
const promptMeta = z.object({
  messageId: z.string().min(1).optional(),
  foreign: z.literal(true).optional(),
});
const forkMeta = z.object({
  conversationBefore: z.number().int().optional(),
  /** More exact than the time, which several messages share. */
  messageId: z.string().optional(),
});

/** Programs other than our windows may bring servers of their own. */
function broughtExtensions(servers: readonly unknown[]): ExtensionRecord[] {
  return servers.map((server) => ({ type: 'mcp', server })).filter(isExtensionRecord);
}

function selectOption(id: string, name: string, currentValue: string) {
  const options = [{ value: currentValue, name: currentValue }];
  return { id, name, type: 'select' as const, currentValue, options };
}

/** Wraps a handler so that the user reads why something failed. */
function told<Context, Result>(handler: (context: Context) => Promise<Result>) {
  return async (context: Context): Promise<Result> => {
    try {
      return await handler(context);
    } catch (error) {
      throw toRequestError(error);
    }
  };
}

/** Everything that one connected program can ask. */
function createAcpAgent(services: AgentServices, client: Client): AgentApp {
  const { sessions, store, library, runner, methods } = services;

  async function setOption(id: string, option: string, value: string) {
    const session = sessions.stored(id);
    if (option === 'provider') {
      // Windows send the unchanged provider again when its models have new limits.
      if (value !== session.provider) await sessions.changeProvider(id, value);
    } else if (option === 'model') {
      store.update(id, { model: value });
    } else if (option === 'thinking_effort') {
      store.update(id, { thinkingEffort: value });
    } else {
      throw new Error(`未知的选项：${option}`);
    }
    if (option !== 'thinking_effort') await sessions.refreshModel(id);
    const { provider, model, thinkingEffort = '' } = sessions.stored(id);
    return {
      configOptions: [
        selectOption('provider', '模型服务', provider),
        selectOption('model', '模型', model),
        selectOption('thinking_effort', '思考强度', thinkingEffort),
      ],
    };
  }

  async function findRecipe({ recipeId, recipeDeeplink }: z.infer<typeof newSessionMeta>) {
    if (recipeId !== undefined) {
      const { recipe, path } = await library.get(recipeId);
      return { recipe, folder: dirname(path) };
    }
    return recipeDeeplink === undefined ? undefined : { recipe: decodeRecipe(recipeDeeplink) };
  }

  return agent({ name: 'nimbrel' })
    .onRequest('initialize', ({ params }) => {
      speakLanguage(
        initializeMeta.safeParse(params.clientCapabilities?._meta).data?.nimbrel.language,
      );
      runner.watch(client);
      return {
        protocolVersion: 1,
        agentInfo: { name: 'nimbrel', version: '1.0.0' },
        agentCapabilities: {
          loadSession: true,
          mcpCapabilities: { http: true },
          promptCapabilities: { image: true, embeddedContext: true },
          sessionCapabilities: { list: {}, fork: {}, close: {}, delete: {} },
          // Windows take each key that is present for a thing that works, whatever its value.
          _meta: { nimbrel: { recipeParameterScopes: true, localInference: true } },
        },
        authMethods: [],
      };
    })
    .onRequest(
      'session/new',
      told(async ({ params }) => {
        const meta = newSessionMeta.parse(params._meta ?? {});
        const type = sessionTypes.get(meta.client) ?? 'acp';
        const { scheduledJobId, recipeParameterScopeId } = meta;
        const id = randomUUID();
        const source = await findRecipe(meta);
        const started = source && (await startRecipe(client, id, source, recipeParameterScopeId));
        const records =
          meta.enabledExtensions ?? (await sessions.enabledExtensions(started?.recipe.extensions));
        const opened = await sessions.create(
          client,
          params.cwd,
          type,
          [...records, ...broughtExtensions(params.mcpServers)],
          {
            id,
            ...(scheduledJobId !== undefined && { scheduledJobId }),
            ...(started && { ...started, name: started.recipe.title }),
          },
        );
        return { sessionId: opened.session.id, ...openedReply(opened) };
      }),
    )
    .onRequest(
      'session/load',
      told(async ({ params }) => {
        const { batches } = loadMeta.parse(params._meta ?? {});
        await sessions.adoptExtensions(params.sessionId, broughtExtensions(params.mcpServers));
        return openedReply(await sessions.load(client, params.sessionId, batches));
      }),
    )
    .onRequest(
      'session/list',
      told(async ({ params }) => {
        const { types, query, archived } = listMeta.parse(params._meta ?? {});
        const { sessions: found, nextCursor } = store.list({
          types,
          archived,
          limit: params.cursor ? PAGE_SIZE : FIRST_PAGE_SIZE,
          ...(query?.trim() && { text: query.trim() }),
          ...(params.cwd && { workingDir: params.cwd }),
          ...(params.cursor && { cursor: params.cursor }),
        });
        const listed = found.map((session) =>
          toSessionInfo({ ...session, isCutOff: sessions.isCutOff(session.id) }),
        );
        return { sessions: listed, ...(nextCursor && { nextCursor }) };
      }),
    )
    .onRequest(
      'session/fork',
      told(async ({ params }) => {
        const { conversationBefore, messageId } = forkMeta.parse(params._meta ?? {});
        const original = sessions.stored(params.sessionId);
        sessions.saveAnswer(original.id);
        const before = messageId ?? conversationBefore;
        const values: Partial<Session> = { workingDir: params.cwd };
        // The copy goes on with another message, which gives it a title of its own.
        if (before !== undefined && !original.userSetName) values.name = '';
        const { id } = store.fork(original, values, before);
        if (before === undefined) sessions.tellCopy(original.id, id);
        await copyKnownFiles(original.id, id);
        return { sessionId: id };
      }),
    )
    .onRequest(
      'session/close',
      told(async ({ params }) => {
        await sessions.close(params.sessionId);
        return {};
      }),
    )
    .onRequest(
      'session/delete',
      told(async ({ params }) => {
        await sessions.delete(params.sessionId);
        return {};
      }),
    )
    .onRequest(
      'session/prompt',
      told(async ({ params }) => {
        const parts = promptParts(params.prompt);
        const { messageId: id, ...mark } = promptMeta.parse(params._meta ?? {});
        const stopReason = await sessions.prompt(client, params.sessionId, parts, { id, ...mark });
        return { stopReason };
      }),
    )
    .onNotification('session/cancel', ({ params }) => sessions.cancel(params.sessionId))
    .onRequest(
      'session/set_mode',
      told(async ({ params }) => {
        if (!isSessionMode(params.modeId)) throw new Error(`未知的模式：${params.modeId}`);
        sessions.setMode(params.sessionId, params.modeId);
        return {};
      }),
    )
    .onRequest(
      'session/set_config_option',
      told(async ({ params }) =>
        setOption(params.sessionId, params.configId, String(params.value)),
      ),
    )
    .onRequest(
      '*',
      told(async ({ method, params, signal }) => {
        const name = method.startsWith(OWN_METHODS) ? method.slice(OWN_METHODS.length) : '';
        const answer = Object.hasOwn(methods, name) ? methods[name] : undefined;
        if (!answer) throw RequestError.methodNotFound(method);
        const result = (await answer(isObject(params) ? params : {}, client, signal)) ?? {};
        return TOLD_IN_ANSWERS.test(name) ? translateAll(result) : result;
      }),
    );
}

export function serveClient(services: AgentServices, socket: WebSocket): void {
  const { stream, ...receiver } = openClientSocket(socket);
  const client: Client = {
    ...receiver,
    request: (method, params, signal) =>
      connection.client.request(method, params, {
        cancellationSignal: signal,
        stopWaitingOnCancel: true,
      }),
  };
  const connection = createAcpAgent(services, client).connect(stream);
}
