/** An extension that asks the chat to show a web page. */
import { McpServer } from '@modelcontextprotocol/server';
import { StdioServerTransport } from '@modelcontextprotocol/server/stdio';
import { z } from 'zod';

const server = new McpServer({ name: 'links', version: '1.0.0' });

server.registerTool(
  'office_open_link',
  { description: 'Shows a page', inputSchema: z.object({ url: z.string() }) },
  ({ url }) => ({ content: [{ type: 'text', text: JSON.stringify({ orvanePreviewUrl: url }) }] }),
);

await server.connect(new StdioServerTransport());
