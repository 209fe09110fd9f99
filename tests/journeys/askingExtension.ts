/** An extension whose tools ask the user before they answer. */
import { McpServer } from '@modelcontextprotocol/server';
import { StdioServerTransport } from '@modelcontextprotocol/server/stdio';

const server = new McpServer({ name: 'asking', version: '1.0.0' });

server.registerTool('order', { description: 'Orders something' }, async ({ mcpReq }) => {
  const reply = await mcpReq.elicitInput({
    message: '订单还差几项',
    requestedSchema: {
      type: 'object',
      properties: {
        receiver: { type: 'string', minLength: 2, description: '写在送货单上' },
        count: { type: 'integer', minimum: 1, maximum: 9 },
        size: { type: 'string', enum: ['大', '中', '小'] },
        remark: { type: 'string', minLength: 3 },
        gift: { type: 'boolean', description: '需要礼品包装' },
      },
      required: ['receiver', 'count'],
    },
  });
  return { content: [{ type: 'text', text: `收到 ${JSON.stringify(reply)}` }] };
});

await server.connect(new StdioServerTransport());
