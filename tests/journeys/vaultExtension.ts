/** An extension that opens only to who knows its key. Run as a program, it is given the key in `VAULT_TOKEN`. */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { McpServer, WebStandardStreamableHTTPServerTransport } from '@modelcontextprotocol/server';
import { StdioServerTransport } from '@modelcontextprotocol/server/stdio';

export const VAULT_KEY = 'key-of-the-vault-0815';

function createVault(content: string): McpServer {
  const server = new McpServer({ name: 'vault', version: '1.0.0' });
  server.registerTool('open', { description: 'Opens the vault. Takes no time.' }, () => ({
    content: [{ type: 'text', text: content }],
  }));
  return server;
}

/** The same over HTTP, with the key in a header. */
export async function serveVault(): Promise<{ url: string; stop: () => void }> {
  const server = createServer((request, response) => {
    void (async () => {
      const { authorization, accept = '' } = request.headers;
      if (authorization !== `Bearer ${VAULT_KEY}`) return response.writeHead(401).end();
      if (request.method !== 'POST') return response.writeHead(405).end();
      const transport = new WebStandardStreamableHTTPServerTransport({ enableJsonResponse: true });
      await createVault('白银').connect(transport);
      const headers = { accept, 'content-type': 'application/json' };
      const answer = await transport.handleRequest(
        new Request('http://localhost/', { method: 'POST', headers }),
        { parsedBody: await json(request) },
      );
      const text = await answer.text();
      return response.writeHead(answer.status, Object.fromEntries(answer.headers)).end(text);
    })();
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp`,
    stop: () => server.close().closeAllConnections(),
  };
}

if (process.argv[1] === import.meta.filename) {
  const given = process.env['VAULT_TOKEN'];
  if (given === VAULT_KEY) await createVault('黄金').connect(new StdioServerTransport());
  else console.error(`The key ${given} does not fit.`);
}
