/*
 * Tests the typed operations for the agent's extension methods in two ways. The tables at the top
 * give `createNimbrelClient` a canned reply in place of a request, so they show without a server
 * what the records accept, complete, drop or refuse. The later tests talk to one test server
 * through `getAcpClient`, which connects on first use and keeps the connection, so they share that
 * server and whatever earlier tests left on it. Many of their calls have no expectation of their
 * own, because the client checks each reply and rejects when it does not fit.
 */
import { bridge } from '../../../tests/window.ts';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startAgentServer, type TestAgentServer } from '../../../tests/agentServer.ts';
import { getAcpClient } from './acpConnection.ts';
import { createNimbrelClient, type NimbrelAcpClient } from './agentMethods.ts';
import { acpChatSessionStore } from '../conversation/chatSessionStore.ts';
import { acpSetSessionProviderModel } from '../providers/providers.ts';
import { acpForkSession, acpListSessions, acpNewSession } from '../session/sessions.ts';

/**
 * Set in `beforeAll`, so it may be read inside tests and callbacks but not in the table rows,
 * which are built before any hook runs.
 */
let server: TestAgentServer;

// The connection asks the bridge for its address on the first `getAcpClient`, so the replacement
// has to be in place before a test makes that call.
beforeAll(async () => {
  server = await startAgentServer();
  bridge.getAcpConnectionInfo = async () => server.connectionInfo;
});
afterAll(() => server.stop());

/**
 * Leaves out `sampling`, `toolCalling` and `chatTemplate`; the case that uses it shows what the
 * record puts in their place.
 */
const localModelSettings = {
  repeatPenalty: 1,
  repeatLastN: 64,
  frequencyPenalty: 0,
  presencePenalty: 0,
  useMlock: false,
  enableThinking: true,
  visionCapable: false,
  imageTokenEstimate: 0,
  mmprojSizeBytes: 0,
};
/**
 * Lacks only the `qualityRank` that its case adds, so the error can be about that field alone.
 */
const variant = {
  variantId: 'q4',
  label: 'Q4',
  backendId: 'b',
  format: 'gguf',
  modelId: 'm',
  downloadId: 'd',
  sizeBytes: 1,
  description: '',
  sharded: false,
  supported: true,
};
/**
 * Has no `version`, which the first case expects to come back as '1.0.0'.
 */
const recipe = { title: 'Tidy up', description: 'Sorts files', prompt: 'Sort them' };
const builtin = { type: 'builtin', name: 'developer' };
/**
 * A transport type the records do not know: the list keeps the entry, but of `server` only the
 * name is left.
 */
const acpServer = { type: 'mcp', server: { type: 'acp', id: '1', name: 'elsewhere' } };

/**
 * Going through the typed client lets the compiler check the parameters in each row, too.
 */
type Call = (client: NimbrelAcpClient) => Promise<unknown>;

// Each row holds the title, the call, the raw reply and what the caller gets for it. The last two
// differ where a record drops a field, such as `unheardOf`, or fills one in, such as `warnings`.
test.each<[string, Call, unknown, unknown]>([
  [
    'a recipe without version gets the first one',
    (client) => client.recipesDecode_unstable({ deeplink: 'x' }),
    { recipe },
    { recipe: { ...recipe, version: '1.0.0' } },
  ],
  [
    'missing warnings are none, and an unknown transport breaks no list',
    (client) => client.configExtensionsList_unstable({}),
    {
      extensions: [
        { extension: { ...builtin, unheardOf: 1 }, enabled: true },
        { extension: acpServer, enabled: false, configKey: null },
      ],
    },
    {
      extensions: [
        { extension: builtin, enabled: true },
        {
          extension: { type: 'mcp', server: { name: 'elsewhere' } },
          enabled: false,
          configKey: null,
        },
      ],
      warnings: [],
    },
  ],
  [
    'local model settings are completed',
    (client) => client.localInferenceModelsSettingsRead_unstable({ modelId: 'm' }),
    { settings: localModelSettings },
    {
      settings: {
        ...localModelSettings,
        sampling: {
          type: 'Temperature',
          temperature: 0.800000011920929,
          topK: 40,
          topP: 0.949999988079071,
          minP: 0.05000000074505806,
        },
        toolCalling: 'auto',
        chatTemplate: { type: 'embedded' },
      },
    },
  ],
  [
    'a missing value is null',
    (client) => client.configRead_unstable({ key: 'k' }),
    {},
    { value: null },
  ],
  [
    'a tool may have no permission yet and keeps its schema',
    (client) => client.toolsList_unstable({ sessionId: 's' }),
    { tools: [{ name: 'a__b', description: 'c', inputSchema: { type: 'object' } }] },
    { tools: [{ name: 'a__b', description: 'c', inputSchema: { type: 'object' } }] },
  ],
  [
    'an odd app hides no other',
    (client) => client.appsList_unstable({}),
    { apps: ['odd', { name: 'clock', uri: 'ui://apps/clock', text: '<p>' }] },
    { apps: [{ name: 'clock', uri: 'ui://apps/clock', text: '<p>' }] },
  ],
  [
    'nobody reads the answer to a rename',
    (client) => client.sessionRename_unstable({ sessionId: 's', title: 't' }),
    null,
    undefined,
  ],
])('%s', async (_name, call, reply, expected) => {
  // `toEqual` ignores properties that are undefined, so rows need not list optional fields that
  // came out empty.
  expect(await call(createNimbrelClient(async () => reply))).toEqual(expected);
});

// The first column is both the title and a piece of the expected message. A bad field is named by
// its path, so entry 0 of `variants` gives `variants.0.qualityRank`; a reply that is no record at
// all has no such path, and there the method's name is looked for.
test.each<[string, Call, unknown]>([
  [
    'recipe.description: ',
    (client) => client.recipesParse_unstable({ content: '' }),
    { recipe: { title: 'Tidy up', prompt: 'Sort them' } },
  ],
  [
    'variants.0.qualityRank: ',
    (client) => client.localInferenceHuggingfaceRepoVariants_unstable({ repoId: 'r' }),
    {
      variants: [{ ...variant, qualityRank: 256 }],
      availableMemoryBytes: 1,
      downloadedQuants: [],
      downloadedVariants: [],
    },
  ],
  [
    'values.0.key: ',
    (client) => client.preferencesRead_unstable({}),
    { values: [{ key: 'colour', value: 'red' }] },
  ],
  ['session/info', (client) => client.sessionInfo_unstable({ sessionId: 's' }), undefined],
])('a wrong answer is refused and the error names %s', async (name, call, reply) => {
  const answer = call(createNimbrelClient(async () => reply));
  // Given a string, `toThrow` asks only that the message contains it, so the rest of the wording
  // may change.
  await expect(answer).rejects.toThrow(name);
});

// Walks through the methods in an order in which each step leaves what the next one needs. A reply
// that does not fit its record rejects the call and thereby fails the test, which is why most
// lines expect nothing.
test('the answers of the agent server match their records', async () => {
  const { nimbrel } = await getAcpClient();
  const { sessionId } = await acpNewSession(server.workingDir);
  // Lies in the session's working directory, because the tool call further down asks for it by the
  // relative path `note.txt`.
  writeFileSync(join(server.workingDir, 'note.txt'), 'hello');
  const ofSession = { sessionId };
  // Without `as const` the type would widen to `string`, which no longer picks out one kind of
  // extension.
  const extension = { type: 'builtin', name: 'memory' } as const;
  const customProvider = {
    engine: 'openai_compatible',
    displayName: 'My models',
    apiUrl: 'http://127.0.0.1:9/v1',
    apiKey: 'key',
    models: ['m1'],
    supportsStreaming: true,
    requiresAuth: true,
    catalogProviderId: null,
    basePath: null,
    preservesThinking: null,
    toolshim: false,
  };

  await nimbrel.sessionInfo_unstable(ofSession);
  await nimbrel.sessionRename_unstable({ ...ofSession, title: 'Notes' });
  await nimbrel.sessionWorkingDirUpdate_unstable({ ...ofSession, workingDir: server.workingDir });
  const { data } = await nimbrel.sessionExport_unstable({ ...ofSession, format: 'json' });
  // The import makes a second session out of the exported text; archiving is tried on that copy,
  // so the first one stays in use for the steps below.
  const copy = await nimbrel.sessionImport_unstable({ input: data });
  await nimbrel.sessionArchive_unstable({ sessionId: copy.sessionId });
  await nimbrel.sessionUnarchive_unstable({ sessionId: copy.sessionId });
  await nimbrel.sessionConversationTruncate_unstable({ ...ofSession, truncateFrom: 1 });

  await nimbrel.sessionExtensionsAdd_unstable({ ...ofSession, extension });
  const { extensions } = await nimbrel.sessionExtensionsList_unstable(ofSession);
  const added = extensions.find(({ extension: { type } }) => type === 'builtin');
  expect(added).toBeDefined();
  const { tools } = await nimbrel.toolsList_unstable(ofSession);
  // The record lets `tools` be null or missing; the length is then undefined, and the comparison
  // fails as it should.
  expect(tools?.length).toBeGreaterThan(0);
  // Comes before the call of the same tool, so that the permission is already set when the tool is
  // asked for.
  await nimbrel.toolsPermissionsSet_unstable({
    toolPermissions: [{ toolName: 'developer__read_file', permission: 'always_allow' }],
  });
  const read = await nimbrel.toolsCall_unstable({
    ...ofSession,
    extensionName: 'developer',
    name: 'developer__read_file',
    arguments: { path: 'note.txt' },
  });
  // Searches the whole content as text, so the test does not depend on how the result is divided
  // into blocks.
  expect(JSON.stringify(read.content)).toContain('hello');

  await nimbrel.configUpsert_unstable({ key: 'NIMBREL_MAX_TURNS', value: '12' });
  await nimbrel.configRead_unstable({ key: 'NIMBREL_MAX_TURNS' });
  await nimbrel.configReadAll_unstable({});
  // Takes away what the upsert added, as the server is shared with the tests below.
  await nimbrel.configRemove_unstable({ key: 'NIMBREL_MAX_TURNS' });
  await nimbrel.configExtensionsAdd_unstable({ extension, enabled: true });
  const configured = await nimbrel.configExtensionsList_unstable({});
  // Adding an extension returns nothing, so its key has to be looked up; the last entry is taken
  // to be the new one.
  const configKey = configured.extensions.at(-1)?.configKey ?? '';
  await nimbrel.configExtensionsSetEnabled_unstable({ configKey, enabled: false });
  await nimbrel.configExtensionsRemove_unstable({ configKey });
  await nimbrel.preferencesSave_unstable({
    values: [{ key: 'nimbrelThinkingEffort', value: 'low' }],
  });
  await nimbrel.preferencesRead_unstable({ keys: ['nimbrelThinkingEffort'] });
  await nimbrel.defaultsSave_unstable({ providerId: 'demo', modelId: 'orvane-demo' });
  await nimbrel.defaultsRead_unstable({});
  await nimbrel.defaultsClear_unstable({});

  await nimbrel.providersList_unstable({});
  // The agent chooses the id, and the calls on this provider down to its deletion depend on it.
  const { providerId } = await nimbrel.providersCustomCreate_unstable(customProvider);
  await nimbrel.providersCustomRead_unstable({ providerId });
  // `apiKey: null` stands after the spread and so replaces 'key'; in front of it, it would be
  // overwritten.
  await nimbrel.providersCustomUpdate_unstable({ providerId, ...customProvider, apiKey: null });
  await nimbrel.providersInventoryRefresh_unstable({ providerIds: [providerId] });
  await nimbrel.providersReadinessCheck_unstable({ providerId });
  const supported = await nimbrel.providersSupportedModelsList_unstable({ providerId });
  expect(supported.models).toEqual(['m1']);
  await nimbrel.providersConfigStatus_unstable({ providerIds: [providerId] });
  await nimbrel.providersConfigRead_unstable({ providerId: 'openai' });
  await nimbrel.providersConfigSave_unstable({
    providerId: 'openai',
    fields: [{ key: 'OPENAI_API_KEY', value: 'key' }],
  });
  await nimbrel.providersSecretsList_unstable({});
  await nimbrel.providersConfigDelete_unstable({ providerId: 'openai' });
  // Has to come last, since the calls above need the provider to exist.
  await nimbrel.providersCustomDelete_unstable({ providerId });
});

test('so do its answers about a running turn, a copy and the list of sessions', async () => {
  const { connection, nimbrel } = await getAcpClient();
  const { sessionId } = await acpNewSession(server.workingDir);
  const prompt = [{ type: 'text' as const, text: '运行 `pwd`' }];
  // Not awaited yet: the turn must still be running while it is paused and steered.
  const turn = connection.agent.request('session/prompt', { sessionId, prompt });
  const runId = () => acpChatSessionStore.getSnapshot(sessionId)?.activeRunId ?? '';
  // The run id reaches the store some time after the prompt is sent, and the calls below must name
  // the run they mean.
  await expect.poll(runId).not.toBe('');
  // Read once and kept, so the comparison at the end does not depend on what the store holds after
  // the turn.
  const expectedRunId = runId();
  const run = { sessionId, expectedRunId };
  // The elements are awaited one after the other. The middle call sends no `paused` and only reads
  // the state, hence true, true, false.
  const paused = [
    await nimbrel.sessionPause_unstable({ ...run, paused: true }),
    await nimbrel.sessionPause_unstable(run),
    await nimbrel.sessionPause_unstable({ ...run, paused: false }),
  ];
  const steered = await nimbrel.sessionSteer_unstable({ ...run, prompt });
  // A notification has no reply, so the end of the turn is seen by awaiting the prompt itself.
  await connection.agent.notify('session/cancel', { sessionId });
  await turn;
  expect(paused.map((answer) => answer.paused)).toEqual([true, true, false]);
  expect(steered.runId).toBe(expectedRunId);

  const copy = await acpForkSession(sessionId);
  const { sessions } = await acpListSessions();
  // Other tests leave sessions on the server as well, so the list may hold more than these two.
  expect(sessions.map(({ id }) => id)).toEqual(expect.arrayContaining([sessionId, copy]));
  const choice = { providerId: 'demo', modelId: 'orvane-demo' };
  expect(await acpSetSessionProviderModel(copy, 'demo', 'orvane-demo')).toEqual(choice);
});

test('a session can have a project and a system prompt of its own, and give them back', async () => {
  const { nimbrel } = await getAcpClient();
  const { sessionId } = await acpNewSession(server.workingDir);
  // Reads both settings back through other methods than those that set them.
  const state = async () => {
    const { session } = await nimbrel.sessionInfo_unstable({ sessionId });
    const { segments } = await nimbrel.contextReport_unstable({ sessionId });
    return { project: session._meta?.['projectId'], prompt: segments[0]?.contentPreview };
  };
  // Kept for the comparison at the end, because the prompt a session starts with is the server's
  // own and not known here.
  const before = await state();
  await nimbrel.sessionProjectUpdate_unstable({ sessionId, projectId: 'p1' });
  await nimbrel.sessionSystemPromptSet_unstable({ sessionId, systemPrompt: 'You are a parrot.' });
  expect(await state()).toEqual({ project: 'p1', prompt: 'You are a parrot.' });
  // Null gives the setting back, as the last expectation shows.
  await nimbrel.sessionProjectUpdate_unstable({ sessionId, projectId: null });
  await nimbrel.sessionSystemPromptSet_unstable({ sessionId, systemPrompt: null });
  expect(await state()).toEqual(before);
});

test('the agent server knows every method, and says so when it does not', async () => {
  const { connection } = await getAcpClient();
  const unknown: string[] = [];
  // Stands in for the real request function and swallows every error. It returns undefined, which
  // many records refuse, but those rejections do not matter here.
  const ask = async (method: string, params: unknown) => {
    await connection.agent.request(method, params).catch((error: { code?: number }) => {
      // Only this code counts as not knowing the method; other errors show that the agent found it
      // and disliked the parameters.
      if (error.code === -32601) unknown.push(method);
    });
  };
  // Most refuse to work on nothing, which is an answer too.
  const calls = Object.values<(params: object) => Promise<unknown>>(
    createNimbrelClient(ask) as never,
  );
  // The invented method proves that the check can notice an unknown one: with a broken connection
  // it would be missing from the list and the test would fail. `allSettled` waits for all calls
  // even though many reject.
  await Promise.allSettled([
    ask('_nimbrel/unstable/unheard-of', {}),
    ...calls.map((call) => call({})),
  ]);
  expect(unknown).toEqual(['_nimbrel/unstable/unheard-of']);
});
