/*
 * Checks the rules for links, the language of the link question, the content security policy and
 * the recognition of the program's own page. The policy tests share registered origins as state of
 * the module, so each registration has to be released before the test ends.
 */
import { expect, test, vi } from 'vitest';
import { isSamePage, pageUrl } from './chatWindowRegistry.ts';
import { contentSecurityPolicy, registerExternalAcpOrigin } from './contentSecurityPolicy.ts';
import { judgeLink, linkDialogLocale } from './linkPolicy.ts';

// Capital letters in the scheme must change nothing, and text that does not parse as an address is
// refused rather than asked about.
test.each([
  ['https://a.example/b', 'open'],
  ['MAILTO:a@b.example', 'open'],
  ['javascript:alert(1)', 'refuse'],
  ['file:///etc/passwd', 'refuse'],
  ['DATA:text/html,x', 'refuse'],
  ['no address', 'refuse'],
  ['orvane://new-session', { ask: 'orvane:' }],
  ['ms-settings:display', { ask: 'ms-settings:' }],
])('%s', (link, judgement) => {
  expect(judgeLink(link)).toEqual(judgement);
});

// `constructor` guards against finding inherited properties in the table of texts.
test.each([
  [undefined, 'en'],
  ['pt-BR', 'pt'],
  ['zh-Hant-HK', 'zh-TW'],
  ['zh_TW', 'zh-TW'],
  ['zh_SG', 'zh-CN'],
  ['zh-cn', 'zh-CN'],
  ['sv-SE', 'en'],
  ['constructor', 'en'],
])('the question about a link in %s', (locale, key) => {
  expect(linkDialogLocale(locale)).toBe(key);
});

const connectSources = (policy: string) =>
  /connect-src ([^;]*)/.exec(policy)?.[1]?.split(' ') ?? [];
const upgrades = (policy: string) => policy.endsWith(';upgrade-insecure-requests;');
const off = { enabled: false, url: 'http://a.example', secret: '' };

test('the policy admits the external agent servers in use, and no others', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  const base = connectSources(contentSecurityPolicy(off));
  // The 12 sources of the plain policy come first, so `slice(12)` below leaves just what a server
  // has added.
  expect([base.length, upgrades(contentSecurityPolicy(off))]).toEqual([12, true]);

  // A server adds its origin without the path, paired with the matching socket scheme. One with
  // plain `http` also removes the upgrade directive, which would turn its requests into `https`.
  const policyFor = (url: string) => contentSecurityPolicy({ ...off, enabled: true, url });
  expect(
    ['http://a.example:1/x', 'https://b.example', 'nonsense'].map((url) => [
      connectSources(policyFor(url)).slice(12),
      upgrades(policyFor(url)),
    ]),
  ).toEqual([
    [['http://a.example:1', 'ws://a.example:1'], false],
    [['https://b.example', 'wss://b.example'], true],
    [[], true],
  ]);

  const first = registerExternalAcpOrigin('ws://c.example/acp');
  const second = registerExternalAcpOrigin('ws://c.example/acp');
  // The second release of the same handle must not use up the other registration, which still
  // holds the origin.
  first.release();
  first.release();
  expect(connectSources(contentSecurityPolicy(off)).slice(12)).toEqual(['ws://c.example']);
  expect(upgrades(contentSecurityPolicy(off))).toBe(false);
  second.release();
  expect(contentSecurityPolicy(off)).toContain('upgrade-insecure-requests');
});

// The drive letter differs in case, and the part after `#` does not count.
test('a program that was started with a small letter for its drive knows its own page', () => {
  const page = pageUrl('d:\\Orvane\\index.html', { windows: true });
  expect(isSamePage('file:///D:/Orvane/index.html#/pair', page)).toBe(true);
});
