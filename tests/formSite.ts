/*
 * Points the agent's browser at Chromium and serves it a small form on this machine. A GET shows
 * the form; a POST adds its fields to the submitted list, which the caller holds, and sets a
 * cookie by which a later GET greets the visitor.
 */
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';

/** Makes the agent's browser this machine's Chromium, whichever browser its record names. */
export const browserEnvironment = () => ({
  PLAYWRIGHT_MCP_EXECUTABLE_PATH:
    process.env['CHROMIUM'] ?? execFileSync('which', ['chromium'], { encoding: 'utf8' }).trim(),
  PLAYWRIGHT_MCP_HEADLESS: 'true',
  PLAYWRIGHT_MCP_SANDBOX: 'false',
  PLAYWRIGHT_MCP_TIMEOUT_ACTION: '60000',
});

const FORM = `<h1>活动报名</h1><form method="post">
<p><label>姓名 <input name="name"></label>
<p><label>城市 <select name="city"><option>北京<option>上海</select></label>
<p><label><input type="checkbox" name="dinner"> 参加晚宴</label>
<p><button>提交</button></form>`;

/** A page with a form, which knows by a cookie who has sent it before. */
export async function startFormSite() {
  const submitted: Record<string, string>[] = [];
  const server = createServer((request, response) => {
    void text(request).then((body) => {
      const isSent = request.method === 'POST';
      // A box left unticked is missing from the body, so dinner is then no key at all.
      if (isSent) submitted.push(Object.fromEntries(new URLSearchParams(body)));
      const known = request.headers.cookie ? '<p>欢迎回来</p>' : '';
      response.writeHead(200, {
        'Content-Type': 'text/html; charset=utf-8',
        ...(isSent && { 'Set-Cookie': 'guest=1; Max-Age=3600' }),
      });
      response.end(`<title>活动报名</title>${isSent ? '<h1>报名成功</h1>' : known + FORM}`);
    });
  });
  // Port 0 lets the system choose a free one, which address can tell once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  // Closing alone would wait for connections that are still busy.
  return { url, submitted, stop: () => server.close().closeAllConnections() };
}
