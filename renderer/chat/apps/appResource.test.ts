import { bridge } from '../../../tests/window.ts';
import { afterEach, expect, test, vi } from 'vitest';
import { readResource } from '../../agent/extensions/tools.ts';
import { fetchAppPage } from './appResource.ts';
import { buildSandboxProxyUrl } from './sandboxAddress.ts';

vi.mock('../../agent/extensions/tools.ts');
afterEach(() => vi.useRealTimers());

test.each([
  [5, undefined, 'page', 15_500],
  [6, undefined, 'not yet', 15_500],
  [1, 'stored', 'not yet', 0],
])(
  '%i failed reads with the copy %j end in %j after %i ms',
  async (failures, cachedHtml, outcome, ms) => {
    vi.useFakeTimers({ now: 0 });
    let reads = 0;
    vi.mocked(readResource).mockImplementation(async (_session, _extension, uri) => {
      if (reads++ < failures) throw new Error('not yet');
      return { uri, mimeType: null, text: 'page' };
    });
    const source = { sessionId: 's1', extensionName: 'e', resourceUri: 'ui://e', cachedHtml };
    const ended = fetchAppPage(source, new AbortController().signal).then(
      ({ html }) => html,
      ({ message }: Error) => message,
    );
    await vi.runAllTimersAsync();
    expect([await ended, Date.now()]).toEqual([outcome, ms]);
  },
);

const query = 'mcp-app-proxy?secret=a%26b&connect_domains=a.example%2Cb.example';

test.each([
  ['wss://127.0.0.5:4000/acp?token=t', `https://127.0.0.5:4000/${query}`],
  ['ws://[::1]/agent/acp/', `http://[::1]/agent/${query}`],
  ['wss://192.168.1.5/acp', null],
  ['wss://127.0.0.1.example/acp', null],
  [null, null],
])('apps of the agent at %s run in %s', async (acpUrl, expected) => {
  bridge.getAcpUrl = async () => acpUrl;
  bridge.getSecretKey = async () => 'a&b';
  const csp = { connectDomains: ['a.example', 'b.example'], frameDomains: [] };
  expect(await buildSandboxProxyUrl(csp)).toBe(expected);
});
