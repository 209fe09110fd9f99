import '../../../../tests/window.ts';
import { expect, test, vi } from 'vitest';
import { installExtensionFromDeepLink, parseExtensionInstallLink } from './installLink.ts';

async function install(text: string) {
  const [add, setView] = [vi.fn(async () => undefined), vi.fn()];
  const link = parseExtensionInstallLink(
    text.includes('//extension') ? text : `orvane://extension?${text}`,
  );
  const refusal = await installExtensionFromDeepLink(link, add, setView).catch(String);
  return { refusal, isAdded: add.mock.calls.length > 0, shown: setView.mock.calls[0]?.[1], link };
}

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

test('what is installed is what was shown and checked', async () => {
  expect(
    await install('nimbrel://extension?name=a&cmd=uvx&arg=-c&arg=%2573afe&timeout=-3'),
  ).toMatchObject({
    isAdded: true,
    link: { command: 'uvx -c %73afe' },
    shown: { showEnvVars: false, deepLinkConfig: { args: ['-c', '%73afe'], timeout: 300 } },
  });
});

test('headers and variables lead to the form; the values of variables are dropped', async () => {
  const deepLinkConfig = { headers: { A: 'b c=d', Rate: '5%' }, envs: { KEY: '' } };
  const query = 'name=a&url=https://a.example&header=A%3Db%2520c%3Dd&header=Rate=5%25&env=KEY=x';
  expect(await install(query)).toMatchObject({
    isAdded: false,
    shown: { showEnvVars: true, deepLinkConfig },
  });
});
