/** A small site that plays a local page and, through the origin map, the cloud document services. */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';

/** The rows of each page, from its top, each a fifth of the view high. */
export const siteRows = ['text', 'next', 'sign-in', 'foreign', 'file'] as const;

const page = (path: string, visitor: string) => `<!doctype html>
<meta charset="utf-8"><title>${path}</title>
<style>
  body { margin: 0; font: 20px sans-serif; }
  a, p { display: flex; align-items: center; height: 20vh; margin: 0; padding: 0 5vw; }
  a:nth-of-type(odd) { background: #eef3fb; }
</style>
<p onmousedown="getSelection().selectAllChildren(this); return false">第 38 周毛利说明</p>
<a href="${path}2" target="_blank">下一页</a>
<a href="/sign-in?then=${path}">${visitor || '登录'}</a>
<a href="https://foreign.example/">别的网站</a>
<a href="file:///etc/passwd">本机文件</a>`;

export async function startWebSite() {
  /** Noted as `<host><path>`, with the cookie behind a blank when one came along. */
  const visits: string[] = [];
  /** What a path answers instead of the usual page; null cuts the connection. */
  const answers = new Map<string, { status?: number; to?: string; body?: string } | null>();
  const server = createServer(({ url = '', headers: { host, cookie = '' } }, response) => {
    const { pathname, searchParams } = new URL(url, 'http://site');
    if (pathname === '/favicon.ico') return void response.writeHead(204).end();
    visits.push(`${host}${pathname} ${cookie}`.trim());
    const answer = answers.get(pathname);
    if (answer === null) return void response.destroy();
    if (pathname === '/sign-in') response.setHeader('Set-Cookie', 'user=lin; Max-Age=3600');
    const to = answer?.to ?? searchParams.get('then');
    if (to) return void response.writeHead(302, { Location: to }).end();
    const headers = { 'Content-Type': 'text/html', 'X-Frame-Options': 'DENY' };
    response.writeHead(answer?.status ?? 200, { ...headers, 'Cache-Control': 'no-store' });
    response.end(answer?.body ?? page(pathname, cookie));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const host = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  const origin = `http://${host}`;
  const played = ['docs.qq.com', 'shop.feishu.cn', 'open.weixin.qq.com', 'foreign.example'];
  return {
    host,
    origin,
    originMap: played.map((name) => `https://${name}=${origin}`).join(),
    visits,
    answers,
    stop() {
      server.closeAllConnections();
      server.close();
    },
  };
}
