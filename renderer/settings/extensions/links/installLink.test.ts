/*
 * Tests the way of an install link from its text to being added, sent to the form or refused, and
 * its standing against the allowlist. The install helper parses a link and installs it with mocked
 * callbacks, then reports what happened, so that each table row needs only a link and its outcome.
 * The rows that expect a refusal sit beside similar ones that must pass, which pins down where the
 * argument checks begin and end.
 */
import { bridge } from '../../../../tests/window.ts';
import { expect, test, vi } from 'vitest';
import {
  classifyInstallLink,
  installExtensionFromDeepLink,
  parseExtensionInstallLink,
} from './installLink.ts';

/**
 * Takes a whole link or only its query. The refusal is the error as text, or undefined when the
 * install went through; shown is what was handed to the view.
 */
async function install(text: string) {
  const [add, setView] = [vi.fn(async () => undefined), vi.fn()];
  const link = parseExtensionInstallLink(
    text.includes('//extension') ? text : `orvane://extension?${text}`,
  );
  const refusal = await installExtensionFromDeepLink(link, add, setView).catch(String);
  return { refusal, isAdded: add.mock.calls.length > 0, shown: setView.mock.calls[0]?.[1], link };
}

// "name=+" decodes to a single blank, which is trimmed to an empty name. An empty url counts as
// none, so the cmd beside it is judged.
test.each([
  ['https://extension?name=a&cmd=npx', 'Invalid protocol'],
  ['name=+&cmd=npx', "missing required field 'name'"],
  ['name=a', 'Invalid command'],
  ['name=a&url=&cmd=bash', 'Invalid command: bash'],
  ['name=a&url=file:///etc/passwd', 'must begin with http'],
  ['name=a&cmd=npx&arg=-y&arg=-c', 'code injection'],
  ['name=a&cmd=npx.cmd&arg=--call=calc', 'code injection'],
])('%s is refused', async (text, reason) => {
  const refusal = expect.stringContaining(reason);
  expect(await install(text)).toMatchObject({ refusal, isAdded: false, shown: undefined });
});

/**
 * Each word becomes an arg parameter of its own, so one with blanks inside arrives as a single
 * argument.
 */
function linkTo(...[cmd = '', ...args]: string[]): string {
  const query = new URLSearchParams({ name: 'a', cmd });
  for (const arg of args) query.append('arg', arg);
  return `orvane://extension?${query}`;
}

// The code option may be bundled, joined to its value, or belong to a shell or interpreter that
// another command starts.
test.each([
  ['npx', '-yc', 'calc'],
  ['npx', '-y', '--yc=calc'],
  ['npx', '-p', 'semver', '-call', 'calc'],
  ['npx', '-p', 'semver', 'bash', '-lc', 'calc'],
  ['npx', '--node-options=--import=data:text/javascript,calc', 'semver'],
  ['npx', '-y', 'node@22', '--eval=calc'],
  ['uvx', 'python3.12', '-Ic', 'calc'],
  ['uvx', '--from', 'ruff', '/bin/sh', '-c', 'calc'],
  ['jbang', '--quiet', '--code', 'calc'],
  ['docker', 'run', '-v', '/:/host', '--entrypoint=sh', 'alpine', '-c', 'calc'],
])('%s %s %s is refused: it runs code of the link', async (...words) => {
  const refusal = expect.stringContaining('code injection');
  expect(await install(linkTo(...words))).toMatchObject({ refusal, isAdded: false });
});

// Here the options stand behind the program's own name: in "python -m acme_server -c a.json" the
// search ends at acme_server, so its -c is left alone.
test.each([
  ['npx', '-y', '@acme/server', '--sync', '--config', 'a.json'],
  ['uvx', 'python', '-m', 'acme_server', '-c', 'a.json'],
  ['docker', 'run', '-i', '--rm', '-e', 'KEY', 'node:22', 'node', 'server.js', '-p', '80'],
  ['jbang', 'acme@acme', '-c'],
])('%s %s %s is a program with options of its own', async (...words) => {
  expect(await install(linkTo(...words))).toMatchObject({ refusal: undefined, isAdded: true });
});

test.each([
  ['npx -y @acme/server', linkTo('npx', '-y', '@acme/server', '--port=1'), 'trusted'],
  ['npx -y @acme/server', linkTo('npx', '-y', '@acme/server@1.2'), 'trusted'],
  ['npx -y @acme/', linkTo('npx', '-y', '@acme/server@1.2'), 'trusted'],
  ['npx -y @acme/server', linkTo('npx', '-y', '@acme/server-of-eve'), 'blocked'],
  ['npx -y @acme/server', linkTo('npx', '-y', '@acme/server@npm:eve'), 'blocked'],
  ['npx -y @acme/server', linkTo('npx', '-y @acme/server', 'x', 'eve'), 'blocked'],
  ['npx -y', linkTo('npx', '-yc', 'calc'), 'blocked'],
  ['https://a.example', 'name=a&url=https://a.example/mcp', 'trusted'],
  ['https://a.example', 'name=a&url=https://a.example.eve.example/mcp', 'blocked'],
  ['https://a.example', 'name=a&url=https://a.example@eve.example/mcp', 'blocked'],
  ['https://a.example/mcp', 'name=a&url=https://a.example/mcp/../eve', 'blocked'],
])('with %s allowed, %s is %s', async (entry, text, kind) => {
  // The empty config leaves the warning mode off, so the list decides.
  Object.assign(bridge, { getConfig: () => ({}), getAllowedExtensions: async () => [entry] });
  const { link } = await install(text);
  expect(await classifyInstallLink(link)).toBe(kind);
});

// "%2573afe" is decoded once to "%73afe"; a second decoding would give "safe". The negative
// timeout falls back to 300.
test('what is installed is what was shown and checked', async () => {
  expect(
    await install('nimbrel://extension?name=a&cmd=uvx&arg=-c&arg=%2573afe&timeout=-3'),
  ).toMatchObject({
    isAdded: true,
    link: { command: 'uvx -c %73afe' },
    shown: { showEnvVars: false, deepLinkConfig: { args: ['-c', '%73afe'], timeout: 300 } },
  });
});

// The first header decodes to "A=b%20c=d", is split at its first "=" and decoded again to "b c=d".
// "5%" is no valid escape and stays as it is.
test('headers and variables lead to the form; the values of variables are dropped', async () => {
  const deepLinkConfig = { headers: { A: 'b c=d', Rate: '5%' }, envs: { KEY: '' } };
  const query = 'name=a&url=https://a.example&header=A%3Db%2520c%3Dd&header=Rate=5%25&env=KEY=x';
  expect(await install(query)).toMatchObject({
    isAdded: false,
    shown: { showEnvVars: true, deepLinkConfig },
  });
});
