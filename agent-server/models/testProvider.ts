import { once } from 'node:events';
import { mkdtempSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { text as readText } from 'node:stream/consumers';
import { onTestFinished } from 'vitest';
import { openConfigStore } from '../config/store.ts';
import type { ToolSource } from '../contracts.ts';
import type { MessagePart } from '../sessions/messages.ts';
import { type openTestStore, testClient, testSessions } from '../sessions/testSessions.ts';
import type { CustomProvider } from './customProviders.ts';
import { openProviders } from './directory.ts';

/** A request as the provider reads it. */
export type Body = Record<string, any> & { messages: Record<string, any>[] };

/** Events to stream, a whole answer, or a refusal. */
export type Reply =
  | object[]
  | { whole: object }
  /** A stream that is labelled as a record. */
  | { mislabelled: object[] }
  | { status: number; body: object; headers?: Record<string, string> };

export const refuse = (message: string): Reply => ({ status: 400, body: { error: { message } } });

/** An answer in the chat completions form. */
export const deltas = (...pieces: object[]): object[] => [
  ...pieces.map((delta) => ({ choices: [{ index: 0, delta }] })),
  { choices: [{ index: 0, delta: {}, finish_reason: 'stop' }] },
];

/** A call of the tool `files__read` in that form. */
export const readCall = (path = 'a', more: object = {}) => ({
  index: 0,
  id: 'call_0',
  function: { name: 'files__read', arguments: JSON.stringify({ path }) },
  ...more,
});

const streamOf = (events: object[]) =>
  events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join('');

/** A provider on this machine that answers as `reply` says. It ends with the test. */
export async function playProvider(reply: (body: Body) => Reply) {
  const accepted: Body[] = [];
  const refused: Body[] = [];
  // Callers close a connection that rests: ended from here, it could take their next request with it.
  const server = createServer({ keepAliveTimeout: 0 }, (request, response) => {
    void readText(request).then((text) => {
      const body: Body = JSON.parse(text);
      const answer = reply(body);
      ('status' in answer ? refused : accepted).push(body);
      if (Array.isArray(answer)) return response.end(streamOf(answer));
      if ('mislabelled' in answer) {
        response.setHeader('content-type', 'application/json');
        return response.end(streamOf(answer.mislabelled));
      }
      const status = 'status' in answer ? answer.status : 200;
      const headers = 'headers' in answer ? answer.headers : {};
      response.writeHead(status, { 'content-type': 'application/json', ...headers });
      return response.end(JSON.stringify('whole' in answer ? answer.whole : answer.body));
    });
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  const address = server.address();
  const url = `http://127.0.0.1:${typeof address === 'object' ? address?.port : ''}`;
  return { url, accepted, refused };
}

/** Real sessions, engines and provider files, with one tool that answers what `read` gives. */
export function testAgent(
  opened: ReturnType<typeof openTestStore>,
  read: (path: unknown) => string | Error = (path) => `Text of ${String(path)}`,
) {
  const root = mkdtempSync(join(opened.root, 'agent-'));
  const inputSchema = { $schema: 'http://json-schema.org/draft-07/schema#', type: 'object' };
  const files: ToolSource = {
    tools: () => [
      ...agent.otherTools.map((name) => ({ name, description: '', inputSchema, readOnly: true })),
      { name: 'files__read', description: 'Reads', inputSchema, readOnly: true },
    ],
    call: async (_name, { path }) => {
      const answer = read(path);
      const failed = answer instanceof Error;
      const text = failed ? answer.message : answer;
      return { content: [{ type: 'content', content: { type: 'text', text } }], failed };
    },
    instructions: async () => agent.instructions,
    close: async () => {},
  };
  const start = () => {
    const providers = openProviders(root, openConfigStore(root));
    const sessions = testSessions(opened, { providers, openExtension: async () => files });
    return { providers, sessions };
  };
  const client = testClient({ notify: () => {} });
  const extensions = [{ key: 'files', record: { type: 'builtin', name: 'files' } }];
  const agent = {
    ...start(),
    /** What the extension adds to the system text. */
    instructions: '',
    /** Names of tools that nobody calls. */
    otherTools: [] as string[],
    /** Keeps only what is stored. */
    restart: (): void => void Object.assign(agent, start()),
    addProvider: (base_url: string, engine: CustomProvider['engine'] = 'openai') =>
      agent.providers.settings.custom.create({
        display_name: 'Played',
        engine,
        base_url,
        models: [{ name: 'm' }],
        headers: {},
        requires_auth: false,
        toolshim: false,
      }),
    sessionValues: (provider: string) =>
      ({ workingDir: root, type: 'user', mode: 'auto', provider, model: 'm', extensions }) as const,
    newSession: (provider: string): string => opened.store.create(agent.sessionValues(provider)).id,
    say: (id: string, text: string, ...pictures: MessagePart[]): Promise<string> =>
      agent.sessions.prompt(client, id, [{ type: 'text', text }, ...pictures]),
  };
  return agent;
}
