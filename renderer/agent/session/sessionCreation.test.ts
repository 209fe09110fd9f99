/*
 * Tests how sessions are created, against a scripted agent that records the calls it gets. The
 * bridge's functions are replaced so that the window connects to this agent and trusted recipes
 * are remembered in `accepted`. The tests then look at the recorded `session/new` calls to see
 * whether a session was started and with which extensions. Recorded calls are cleared before each
 * test, but trust in a recipe carries over, so the order of the tests matters.
 */
import { bridge } from '../../../tests/window.ts';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { startScriptedAgent, type ScriptedAgent } from '../../../tests/scriptedAgent.ts';
import {
  RecipeDeclinedError,
  RecipeParameterScopesUnsupportedError,
} from '../connection/agentErrors.ts';
import { listenAppEvent } from '../appEvents.ts';
import { answerRecipeConsent, getRecipeConsentRequests } from '../recipes/recipeConsent.ts';
import { recipe as recipeRecord } from '../records/recipes.ts';
import { createSession, startNewSession, type CreateSessionOptions } from './sessionCreation.ts';
import { createSetView } from '../views.ts';

/**
 * Parsing fills in defaults such as `version: '1.0.0'`, so the expected recipe has the same fields
 * as one that went through the schema.
 */
const recipe = recipeRecord.parse({ title: 'Tidy', description: 'Sorts files', prompt: 'Sort' });
const memory = { type: 'builtin', name: 'memory' } as const;
const developer = { type: 'builtin', name: 'developer' } as const;
/**
 * Left out of the scripted extension list on purpose: it plays the name that the agent does not
 * know.
 */
const search = { type: 'builtin', name: 'search' } as const;

let agent: ScriptedAgent;
/**
 * Holds recipes as JSON text, so a match needs the same fields in the same order. It is not
 * cleared between tests; the table's recipe cases rely on an earlier test having added the recipe,
 * or they would wait for consent.
 */
const accepted = new Set<string>();

beforeAll(async () => {
  // The scan reports warnings, which `answerConsent` expects to find in the question. The empty
  // library makes any `recipeId` unknown.
  agent = await startScriptedAgent({
    'recipes/decode': () => ({ recipe }),
    'recipes/scan': () => ({ has_security_warnings: true }),
    'recipes/list': () => ({ recipes: [] }),
    'config/extensions/list': () => ({
      extensions: [memory, developer].map((extension) => ({ extension, enabled: true })),
    }),
    'session/new': () => ({ sessionId: 'new' }),
    'session/info': () => ({ session: { sessionId: 'new', cwd: '/project' } }),
  });
  bridge.getAcpConnectionInfo = async () => agent.connectionInfo;
  bridge.hasAcceptedRecipeBefore = async (known) => accepted.has(JSON.stringify(known));
  // `add` returns the set, so this is true even for a recipe already stored.
  bridge.recordRecipeHash = async (known) => Boolean(accepted.add(JSON.stringify(known)));
});
afterAll(() => agent.stop());
beforeEach(() => {
  // Empties the array in place, so `agent.calls` stays the same object.
  agent.calls.length = 0;
});

const created = () => agent.calls.filter(({ method }) => method === 'session/new');

async function answerConsent(accept: boolean): Promise<void> {
  // The question appears only after asynchronous steps, so it has to be polled for. The length
  // also shows that no second question is open.
  await expect.poll(getRecipeConsentRequests).toHaveLength(1);
  const [question] = getRecipeConsentRequests();
  expect(question).toMatchObject({ recipe, hasSecurityWarnings: true });
  answerRecipeConsent(question?.id ?? '', accept);
}

test('a recipe runs only once the user has trusted it, and is asked about once', async () => {
  const options = { recipeDeeplink: 'link' };
  // Not awaited yet, since the promise settles only after the answer below. Attaching the
  // expectation first means the rejection already has a handler when it comes.
  const refused = expect(createSession('/project', options)).rejects.toThrow(RecipeDeclinedError);
  await answerConsent(false);
  await refused;
  expect(created()).toEqual([]);

  const trusted = createSession('/project', options);
  await answerConsent(true);
  await trusted;
  // Nobody answers a question here, so this call could not finish if consent were asked for again.
  await createSession('/project', options);
  expect(created()).toHaveLength(2);
  expect(getRecipeConsentRequests()).toEqual([]);
});

test('parameters of a link go to no agent that cannot keep them apart', async () => {
  // Trusts the recipe beforehand, so that no consent question holds up the call before the
  // parameters are refused.
  accepted.add(JSON.stringify(recipe));
  const options = { recipeDeeplink: 'link', recipeParameters: { city: 'Wuhan' } };
  await expect(createSession('/project', options)).rejects.toThrow(
    RecipeParameterScopesUnsupportedError,
  );
  expect(created()).toEqual([]);
});

test('an unknown recipe of the library starts nothing', async () => {
  await expect(createSession('/project', { recipeId: 'lost' })).rejects.toThrow(
    'Recipe lost was not found in the recipe library',
  );
  expect(created()).toEqual([]);
});

// Undefined means that no list is sent, while `[]` is an explicit choice of none. With `[search,
// developer]` only `developer` remains, because `search` is not configured. The `enabled` flag is
// not passed on.
test.each<[string, CreateSessionOptions, unknown]>([
  ['no choice', {}, undefined],
  ['an empty choice', { extensionConfigs: [] }, []],
  ['configured and unknown names', { extensionConfigs: [search, developer] }, [developer]],
  ['nothing switched on', { allExtensions: [{ ...memory, enabled: false }] }, undefined],
  [
    'one switched on',
    {
      allExtensions: [
        { ...memory, enabled: true },
        { ...developer, enabled: false },
      ],
    },
    [memory],
  ],
  [
    'a recipe, whose extensions the agent knows',
    { recipeDeeplink: 'link', allExtensions: [{ ...memory, enabled: true }] },
    undefined,
  ],
  [
    'a recipe and an exact choice',
    { recipeDeeplink: 'link', extensionConfigs: [memory] },
    [memory],
  ],
])('with %s the session gets the right extensions', async (_name, options, expected) => {
  await createSession('/project', options);
  expect(created()[0]?.params).toMatchObject({ cwd: '/project' });
  // `Object()` loosens the type of the unknown params. `_meta` must exist even where no list is
  // expected, or reading it throws.
  expect(Object(created()[0]?.params)._meta.enabledExtensions).toEqual(expected);
});

test('a new session opens with its first message', async () => {
  const opened: unknown[] = [];
  // Listening must begin before the session starts, or the event would be missed.
  const stop = listenAppEvent('add-active-session', (detail) => opened.push(detail));
  const navigate = vi.fn();
  await startNewSession('Hello', createSetView(navigate), '/project');
  stop();
  const initialMessage = { msg: 'Hello', images: [], foreign: true };
  expect(opened).toEqual([{ sessionId: 'new', initialMessage }]);
  expect(navigate).toHaveBeenCalledWith('/pair?resumeSessionId=new', {
    state: { disableAnimation: true, initialMessage, resumeSessionId: 'new' },
  });
});

test('a view without a route of its own is the first screen', () => {
  const navigate = vi.fn();
  const setView = createSetView(navigate);
  // 'constructor' is a property that plain objects inherit, so a careless lookup in a route table
  // would find a function instead of falling back to '/'.
  for (const view of ['pair', 'ConfigureProviders', 'constructor']) setView(view);
  expect(navigate.mock.calls.map(([route]) => route)).toEqual([
    '/pair',
    '/configure-providers',
    '/',
  ]);
});
