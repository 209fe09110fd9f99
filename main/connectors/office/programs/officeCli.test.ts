/*
 * Tests the path of a maker's tool from its package through installation and login to the limits
 * on its output, with `feishu` standing in for the service. The modules under test are imported
 * dynamically, after the static imports, that of the doubles among them, have been evaluated. The
 * tests share `folder` and the installed tool, so their order counts: the refusals must come
 * before the first successful installation, and the test of the output limit leaves its own script
 * in the tool's place.
 */
import { mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import JSZip from 'jszip';
import { expect, onTestFinished, test } from 'vitest';
import { feishu, folder } from '../testing/officeServices.ts';
import type { LoginProgress } from './loginOfficeCli.ts';

const { assertToolsRunOn, installOfficeCli, unpackExecutable } =
  await import('./installOfficeCli.ts');
const { officeProfileDir, runOfficeCli } = await import('./runOfficeCli.ts');
const { loginOfficeCli } = await import('./loginOfficeCli.ts');
const { watchForLink } = await import('./authorizationLinks.ts');

test.each([
  ['win32', 'x64', false, true],
  ['win32', 'arm64', false, false],
  ['darwin', 'x64', false, false],
  ['linux', 'x64', true, true],
])('whether the tools run on %s %s (doubles: %s)', (platform, arch, areDoubles, runs) => {
  // The call is wrapped once and judged either way. Linux passes because doubles lift the limit to
  // Windows x64.
  const check = expect(() => assertToolsRunOn(platform, arch, areDoubles));
  if (runs) check.not.toThrow();
  else check.toThrow('此本地连接器当前支持 Windows x64。');
});

/**
 * Stands for no fitting entry as well as for several. The path with `..` has permitted characters
 * and falls to the check of its parts, while the one with a blank falls to the pattern.
 */
const MISSING = '官方工具包缺少可执行文件。';
test.each([
  [{ 'bin/lark.exe': 'MZ1', 'README.md': '' }, 'MZ1'],
  [{ 'a/lark.exe': 'MZ1', 'b/lark.exe': 'MZ2' }, MISSING],
  [{ 'a/../lark.exe': 'MZ1' }, MISSING],
  [{ 'a b/lark.exe': 'MZ1' }, MISSING],
  [{ 'lark.exe': '#!/bin/sh' }, '官方工具的格式无效。'],
])('of a package with %j comes %s', async (files, outcome) => {
  const zip = new JSZip();
  for (const [name, content] of Object.entries(files)) zip.file(name, content);
  const archive = await zip.generateAsync({ type: 'nodebuffer' });
  // Success and failure both become a string, so one comparison serves the content and the error
  // message.
  const unpacked = unpackExecutable(archive, 'lark.exe').then(
    String,
    (error: Error) => error.message,
  );
  expect(await unpacked).toBe(outcome);
});

test('a package that is too large, another one or away is refused; a changed tool is fetched anew', async () => {
  // The first declares one byte more than the limit, the second has the wrong digest and the third
  // fails as a connection. All end in the same message, because `downloadFromAny` drops the reason
  // of each mirror.
  const refusals = [
    { answer: { headers: { 'Content-Length': String(80 * 2 ** 20 + 1) }, body: '' } },
    { answer: { body: 'another package' } },
    { connection: 'unheard' as const },
  ];
  for (const refusal of refusals) {
    feishu.disturbNext('/cli.zip', refusal);
    await expect(installOfficeCli('feishu')).rejects.toThrow('官方 CLI 下载或校验未完成');
  }
  // A refused package fails before the folder is made, so not even an empty one may remain.
  expect(readdirSync(folder)).not.toContain('office-tools');

  const [path] = await Promise.all([installOfficeCli('feishu'), installOfficeCli('feishu')]);
  // Counted after the first installation. The changed tool must cost one more request and the call
  // after it none, hence the sum of one.
  const downloads = feishu.requests.length;
  // Still begins with `MZ`, so it is the digest and not the format that gives the change away.
  writeFileSync(path, 'MZ something else');
  await installOfficeCli('feishu');
  await installOfficeCli('feishu');
  expect(feishu.requests.length).toBe(downloads + 1);
});

test.each([
  ['one permission', 'docs:export', undefined],
  ['everything', 'all', '官方授权未完成。请检查飞书或 WPS 授权页中的提示后重试。'],
])('of a Feishu login to which the user refuses %s the status decides', async (...row) => {
  const [, refused, failure] = row;
  // Each row has an owner of its own and thus a separate profile folder.
  const owner = `refusing ${refused}`;
  const profile = officeProfileDir(owner, 'feishu');
  mkdirSync(profile, { recursive: true });
  // This mark makes `loginOfficeCli` skip the configuration, so the first link seen belongs to the
  // login.
  writeFileSync(join(profile, '.orvane-configured'), '1');
  writeFileSync(join(folder, 'refused'), refused);
  onTestFinished(() => rmSync(join(folder, 'refused')));
  const progress: LoginProgress = {
    signal: new AbortController().signal,
    message: '',
    url: undefined,
  };
  // Not awaited yet: the login waits for an agreement that the test gives further down. With
  // everything refused, the login's own error must come out and not that of the status check.
  const login = loginOfficeCli('feishu', { owner, assertActive: () => {} }, progress).then(
    () => undefined,
    (error: Error) => error.message,
  );
  // Until the tool has named its link the fallback address yields no code, and the poll goes on.
  const code = () => new URL(progress.url ?? 'http://none').searchParams.get('code');
  await expect.poll(code).toBeTruthy();
  writeFileSync(join(folder, 'agreed', code()!), '');
  expect(await login).toBe(failure);
});

test('what a tool writes is limited, and its failure never quotes it', async () => {
  const path = await installOfficeCli('feishu');
  const run = runOfficeCli('lin', 'feishu', ['docs', '+fetch', '--secret=abc']);
  // Anchored at both ends, so that neither the arguments nor the tool's output can hide in the
  // message.
  await expect(run).rejects.toThrow(/^本机 CLI 未完成请求。请核对账号授权和文档权限。$/);
  const stopped = new AbortController();
  const login = runOfficeCli('lin', 'feishu', ['auth', 'login'], {
    setup: true,
    signal: stopped.signal,
    // Cancels at the first output, when the tool is surely running. The message must be that of a
    // cancellation, although the process ended badly as well.
    onOutput: () => stopped.abort(),
  });
  await expect(login).rejects.toThrow('已取消连接。');
  const { hash } = await import('node:crypto');
  // Writes as many characters as its argument says to standard output, and one more to standard
  // error.
  const script = `MZ=1\nhead -c "$1" /dev/zero | tr '\\0' x\nhead -c 1 /dev/zero | tr '\\0' x >&2\n`;
  writeFileSync(path, script);
  // The noted digest is made to fit the script; otherwise the next run would fetch the real double
  // again.
  writeFileSync(join(path, '..', 'sha256'), hash('sha256', script));
  // Both streams count: 449,999 and 1 make 450,000, which is still allowed, while 450,000 and 1 go
  // over the limit. The answer holds standard output alone, hence 449,999.
  expect(await runOfficeCli('lin', 'feishu', ['449999'])).toHaveLength(449_999);
  await expect(runOfficeCli('lin', 'feishu', ['450000'])).rejects.toThrow('结果过长');
});

/**
 * The host lies within an official domain and the path contains `device`, so the link passes both
 * conditions.
 */
const LINK = 'https://accounts.feishu.cn/oauth/device?code=1';
test.each([
  ['a line that has not ended', [`打开 ${LINK}`], []],
  ['a line in pieces', [`打开 ${LINK.slice(0, 20)}`, `${LINK.slice(20)}\n`], [LINK]],
  ['much output behind the link', [`${LINK}\n${'.'.repeat(5_000)}`], [LINK]],
  ['colours and quotes', [`"\u001B[4m${LINK}\u001B[0m"\n`], [LINK]],
  ['a second link', [`${LINK}\n`, `${LINK}2\n`], [LINK]],
  [
    'foreign hosts, a port, a name, another page',
    [
      'https://feishu.cn.example/auth https://feishu.cn:8443/auth https://a@feishu.cn/auth\n',
      'https://www.feishu.cn/docx/1\n',
    ],
    [],
  ],
  ['an address without encryption', [`${LINK.replace('https', 'http')}\n`], [LINK]],
])('the link to authorise is found in %s', (_, output, links) => {
  const found: string[] = [];
  // One watcher reads all pieces of a row, since it must keep the unfinished line between calls
  // and stay silent after its first link.
  const read = watchForLink('feishu', (url) => found.push(url));
  output.forEach(read);
  expect(found).toEqual(links);
});
