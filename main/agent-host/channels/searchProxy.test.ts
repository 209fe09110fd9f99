import { expect, test, vi } from 'vitest';
import { findSearchProxy } from './searchProxy.ts';

const resolveProxy = vi.hoisted(() => vi.fn<() => Promise<string>>());
vi.mock('electron', () => ({ session: { defaultSession: { resolveProxy } } }));

test.each([
  ['PROXY localhost:8080; DIRECT', { host: '127.0.0.1', port: 8080 }],
  ['proxy [::1]:1080', { host: '::1', port: 1080 }],
  ['DIRECT; PROXY localhost:8080', {}],
  ['PROXY 10.0.0.2:8080', {}],
  ['PROXY 127.0.0.1:0', {}],
  ['PROXY 127.0.0.1:65536', {}],
])('of %j the agent learns %j', async (answer, proxy) => {
  resolveProxy.mockResolvedValueOnce(answer);
  expect(await findSearchProxy('www.example.com')).toEqual(proxy);
});

test.each(['localhost', '127.0.0.1', 'a_b.com', `${'a.'.repeat(126)}com`, undefined])(
  '%s is no host to search at',
  async (host) => {
    await expect(findSearchProxy(host)).rejects.toThrow('无效搜索域名');
  },
);
