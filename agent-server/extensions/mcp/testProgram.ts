/** An extension for tests. Speaks over its standard streams, or over HTTP when given `http`. */
import { createServer } from 'node:http';
import { setTimeout as sleep } from 'node:timers/promises';
import {
  McpServer,
  WebStandardStreamableHTTPServerTransport,
  type CallToolResult,
} from '@modelcontextprotocol/server';
import { StdioServerTransport } from '@modelcontextprotocol/server/stdio';
import { z } from 'zod';

const answer = (text: string): CallToolResult => ({ content: [{ type: 'text', text }] });

function createExtension(): McpServer {
  const server = new McpServer(
    { name: 'test', version: '1.0.0' },
    { capabilities: { logging: {} }, instructions: 'Be kind.' },
  );
  server.registerTool(
    'environment',
    { description: 'Answers its environment', annotations: { readOnlyHint: true } },
    () => answer(JSON.stringify(process.env)),
  );
  server.registerTool(
    'work',
    {
      description: 'Reports while it works',
      inputSchema: z.object({ steps: z.int(), pause: z.int() }),
    },
    async ({ steps, pause }, { mcpReq }) => {
      for (let progress = 1; progress <= steps; progress += 1) {
        await sleep(pause);
        const progressToken = mcpReq._meta?.progressToken ?? '';
        const params = { progressToken, progress, total: steps };
        await mcpReq.notify({ method: 'notifications/progress', params });
      }
      await mcpReq.log('info', { done: true }, 'worker');
      return { ...answer('worked'), structuredContent: { steps }, _meta: { mark: 1 } };
    },
  );
  server.registerTool(
    'ask',
    { description: 'Asks the user', _meta: { ui: { resourceUri: 'ui://test/page' } } },
    async ({ mcpReq }) => {
      const requestedSchema = {
        type: 'object' as const,
        properties: { name: { type: 'string' as const } },
      };
      const reply = await mcpReq.elicitInput({ message: 'Who?', requestedSchema });
      return answer(JSON.stringify(reply));
    },
  );
  server.registerTool('die', { description: 'Ends the program' }, () => {
    console.error('out of ink');
    process.exit(7);
  });
  server.registerTool('grow', { description: 'Adds a tool' }, () => {
    server.registerTool('grown', {}, () => answer(''));
    return answer('');
  });
  const task = server.registerTool('task', { description: 'Only runs as a task' }, () =>
    answer(''),
  );
  task.execution = { taskSupport: 'required' };
  server.registerPrompt(
    'letter',
    { description: 'Writes a letter', argsSchema: z.object({ to: z.string() }) },
    ({ to }) => ({
      messages: [{ role: 'user', content: { type: 'text', text: `Write to ${to}` } }],
    }),
  );
  server.registerResource('page', 'ui://test/page', {}, (uri) => ({
    contents: [{ uri: uri.href, mimeType: 'text/html', text: '<p>', _meta: { ui: { csp: {} } } }],
  }));
  return server;
}

async function startSession() {
  const transport = new WebStandardStreamableHTTPServerTransport({
    sessionIdGenerator: () => crypto.randomUUID(),
  });
  await createExtension().connect(transport);
  return transport;
}

/** `/restart/<status>` makes it forget its session, and refuse that with this status. */
async function serveHttp(): Promise<void> {
  let transport = await startSession();
  let refusal = 404;
  const server = createServer((request, response) => {
    void (async () => {
      if (request.url?.startsWith('/restart/')) {
        refusal = Number(request.url.slice('/restart/'.length));
        transport = await startSession();
        return response.end();
      }
      const session = request.headers['mcp-session-id'];
      if (session && session !== transport.sessionId) {
        return response.writeHead(refusal).end('No valid session ID provided');
      }
      if (request.headers['x-door'] !== 'open sesame') {
        const token = String(request.headers['x-door']).replace('Bearer ', '');
        return response.writeHead(401).end(`The token ${token} is no longer valid.`);
      }
      const body: Uint8Array[] = [];
      for await (const piece of request as AsyncIterable<Uint8Array>) body.push(piece);
      const answered = await transport.handleRequest(
        new Request(`http://localhost${request.url}`, {
          method: request.method ?? 'GET',
          headers: Object.entries(request.headers).map(([name, value]) => [name, String(value)]),
          ...(body.length > 0 && { body: Buffer.concat(body) }),
        }),
      );
      response.writeHead(answered.status, Object.fromEntries(answered.headers));
      response.flushHeaders();
      for await (const piece of answered.body ?? []) response.write(piece);
      return response.end();
    })();
  });
  server.listen(0, '127.0.0.1', () => {
    const address = server.address();
    // As a text, since numbers may be coloured.
    if (typeof address === 'object') console.log(String(address?.port));
  });
}

if (process.argv[2] === 'http') await serveHttp();
else await createExtension().connect(new StdioServerTransport());
