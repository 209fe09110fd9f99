/*
 * Runs createTask against a scripted agent and reads from the recorded session/new request which
 * extensions went along. One agent serves all the cases, so each has to empty the record of calls
 * before it starts.
 */
import { bridge } from '../../../tests/window.ts';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startScriptedAgent, type ScriptedAgent } from '../../../tests/scriptedAgent.ts';
import { createTask, type NewTask } from './newTask.ts';

const memory = { type: 'builtin', name: 'memory' } as const;
const channels = { type: 'builtin', name: 'orvane-channels' } as const;
const app = {
  id: 'writer',
  title: 'Writer',
  description: '',
  icon: '',
  revision: 1,
  headline: '',
  placeholder: '',
  instructions: 'Write.',
  skills: [],
  categories: [],
};

let agent: ScriptedAgent;
beforeAll(async () => {
  // The list here has the channels switched off, while the tasks below bring them switched on. A
  // case that expects both thus shows that the task's own list decides.
  agent = await startScriptedAgent({
    'recipes/encode': () => ({ deeplink: 'link' }),
    'config/extensions/list': () => ({
      extensions: [
        { extension: memory, enabled: true },
        { extension: channels, enabled: false },
      ],
    }),
    'session/new': () => ({ sessionId: 'new' }),
    'session/info': () => ({ session: { sessionId: 'new', cwd: '/project' } }),
  });
  bridge.getAcpConnectionInfo = async () => agent.connectionInfo;
});
afterAll(() => agent.stop());

// A connected service switches its extension on for new chats alone.
test.for<[string, Partial<NewTask>, object[]]>([
  ['a chat', { app: null }, [memory, channels]],
  ['an app', { app }, [memory, channels]],
  [
    'an app with chosen tools',
    { app, extensionDraft: { selectedNames: new Set(['memory']) } },
    [memory],
  ],
])('%s begins with the tools that are on', async ([, task, tools]) => {
  // Otherwise find would return the session/new request of an earlier case.
  agent.calls.length = 0;
  const extensions = [memory, channels].map((extension) => ({ ...extension, enabled: true }));
  const usual = {
    folder: '/project',
    extensions,
    extensionDraft: undefined,
    app: null,
    message: '',
  };
  // The fields of the case replace the usual ones. No policy is given, so createTask returns the
  // session without setting its access, and as the folder is not empty, no workspace is made.
  await createTask({ ...usual, ...task });
  const created = agent.calls.find(({ method }) => method === 'session/new');
  expect(Object(created?.params)._meta.enabledExtensions).toEqual(tools);
});
