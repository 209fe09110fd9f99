/**
 * An extension with an MCP app. Its page does whatever a journey asks of it through `ask`, and runs
 * the script that its tool is called with each time it is loaded.
 */
import { McpServer } from '@modelcontextprotocol/server';
import { StdioServerTransport } from '@modelcontextprotocol/server/stdio';

const uri = 'ui://counter/page';
const text = `<!doctype html>
<button onclick="this.textContent = Number(this.textContent) + 1">0</button>
<p id="mode"></p><p id="result"></p>
<script>
  const waiting = new Map();
  const tell = (message) => parent.postMessage({ jsonrpc: '2.0', ...message }, '*');
  const ask = (method, params) => new Promise((resolve) => {
    const id = waiting.size + 1;
    waiting.set(id, resolve);
    tell({ id, method, params });
  });
  window.heard = [];
  window.ask = ask;
  addEventListener('message', ({ data }) => {
    heard.push(data);
    waiting.get(data.id)?.(data.result ?? data.error.message);
    if (data.params?.displayMode) mode.textContent = data.params.displayMode;
    if (data.params?.arguments?.script) (0, eval)(data.params.arguments.script);
    if (data.params?.content) result.textContent += data.params.content[0].text;
  });
  ask('ui/initialize', {
    protocolVersion: '2026-01-26',
    appInfo: { name: '计数器', version: '1' },
    appCapabilities: { availableDisplayModes: ['inline', 'fullscreen', 'pip'] },
  }).then(() => {
    tell({ method: 'ui/notifications/initialized' });
    tell({ method: 'ui/notifications/size-changed', params: { height: 240 } });
  });
</script>`;

const server = new McpServer({ name: 'counter', version: '1.0.0' });
const tools = {
  show: { resourceUri: uri },
  for_page: { visibility: ['app'] },
  for_model: { visibility: ['model'] },
};
for (const [name, ui] of Object.entries(tools)) {
  server.registerTool(name, { _meta: { ui } }, () => ({
    content: [{ type: 'text', text: `${name} ran` }],
  }));
}
server.registerResource('page', uri, {}, () => ({ contents: [{ uri, text }] }));

await server.connect(new StdioServerTransport());
