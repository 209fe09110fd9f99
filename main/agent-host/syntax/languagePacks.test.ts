/*
 * Tests installing, checking and removing language packs through runLanguagePack, with profile
 * folders of their own and the tests' cloud to download from. The published checkers run on sound
 * and broken texts, while other tests spoil the file on the disk or the download and look at what
 * is left in the folder. The last group hands small programs straight to runSyntaxCheck, to see
 * what becomes of a checker that misbehaves or never ends.
 */
import { mkdirSync, mkdtempSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, describe, expect, test, vi } from 'vitest';
import { findLanguagePack } from '../../../shared/languagePacks.ts';
import { answerNext, cloud, folder } from '../../bridge/testing/coreWithCloud.ts';
import { runSyntaxCheck } from './syntaxCheck.ts';

/**
 * Loaded only after the static imports above have been evaluated, coreWithCloud.ts among them.
 */
const { runLanguagePack } = await import('./languagePacks.ts');

const { digest, size } = findLanguagePack('yml')!;
const DOWNLOAD = `/orvane/updates/win-x64/languages/${digest}.bin`;
const FILE = `data-${digest}.bin`;

/**
 * Each call makes a user folder of its own. The packs folder is created up front, so that `write`
 * and `files` work before anything is installed.
 */
function newProfile() {
  const userData = mkdtempSync(join(folder, 'profile-'));
  const packs = join(userData, 'language-packs');
  mkdirSync(packs);
  return {
    run: (action: string, extension = 'yml', text?: string) =>
      runLanguagePack(userData, action, extension, text),
    write: (name: string, content: string | Buffer) => writeFileSync(join(packs, name), content),
    files: () => readdirSync(packs).sort(),
  };
}

describe('the published packs', () => {
  const { run } = newProfile();
  // These three installs serve all nine extensions of the table, since extensions share packs: yml
  // comes with json. They may run side by side because only the same pack is locked.
  beforeAll(() => Promise.all(['js', 'css', 'json'].map((extension) => run('install', extension))));

  // "^" stands before the place of the first issue.
  test.each<[extension: string, good: string, broken: string, message: string]>([
    ['js', 'await <a b={1} />', '// 中文😀\r\nlet a = ^;', 'Unexpected token'],
    ['cjs', 'return require("a")', 'let a; let ^a;', "Identifier 'a' has already"],
    ['ts', 'const f = <T>(x: T) => x; @a class B {}', 'const a: ^= 1;', 'Unexpected token'],
    [
      'vue',
      '<template><p v-if="a" /></template><script setup lang="ts">let a: 1</script>',
      '<template>中😀</template>\n<script>let a^: 1</script>',
      'Unexpected token',
    ],
    ['html', '<p>一部分<br>', '<p id="a" id^="b">', '属性重复'],
    ['css', 'a { color: red }', 'a {} b { color: ^}', 'property value expected'],
    ['scss', '$a: 1; a { b { top: $a } }', '@mixin ^{ }', 'identifier expected'],
    ['json', '{"a": [1, "😀"]}', '{"😀": 1 ^"b": 2}', '缺少逗号'],
    ['yml', 'a: 1\n---\na: [2]', 'a: 1\n^a: 2', 'Map keys must be unique'],
  ])('%s: a sound text passes, and a broken one is marked', async (ext, good, broken, message) => {
    expect(await run('check', ext, good)).toEqual({ installed: true, issues: [] });
    // The mark is taken out before the check, and its index is the expected offset, counted in
    // UTF-16 units. In the json text the emoji counts as two, which puts the mark at 9.
    expect((await run('check', ext, broken.replace('^', ''))).issues?.[0]).toMatchObject({
      offset: broken.indexOf('^'),
      message: expect.stringContaining(message),
      warning: false,
    });
  });

  test('a hint is a warning', async () => {
    expect((await run('check', 'less', 'a {}')).issues).toMatchObject([{ warning: true }]);
  });

  // Each text is one character over the limit, but only the json check gets as far as its length:
  // md has no pack, and `constructor` must not be found as an inherited property.
  test.each([
    ['check', 'md', '文件类型不支持'],
    ['check', 'json', '文件超过语法检查范围'],
    ['constructor', 'json', '操作无效'],
  ])('%s of a long %s file is refused: %s', async (action, extension, refusal) => {
    await expect(run(action, extension, ' '.repeat(512_001))).rejects.toThrow(refusal);
  });
});

test('installing replaces older versions of the pack, and removing leaves all else', async () => {
  const { run, write, files } = newProfile();
  // Neither name may be taken for a version of the yml pack: one has no digest, the other is of
  // another kind. The third file written below has the right shape and must go.
  const others = ['data-notes.bin', `web-${'a'.repeat(64)}.bin`];
  for (const name of [...others, `data-${'a'.repeat(64)}.bin`]) write(name, '');
  expect(await run('status')).toEqual({ installed: false });
  await run('install');
  expect([await run('status'), files()]).toEqual([{ installed: true }, [FILE, ...others]]);
  expect([await run('remove'), files()]).toEqual([{ installed: false }, others]);
});

test('a pack that was changed on the disk is not run', async () => {
  const { run, write } = newProfile();
  // The length is right, so only the digest can give the change away.
  write(FILE, Buffer.alloc(size));
  expect(await run('status')).toEqual({ installed: false });
  await expect(run('check', 'yml', '')).rejects.toThrow('请重新安装检查包');
});

test('a download of another length or with other bytes leaves no file', async () => {
  const { run, files } = newProfile();
  // The refusal expected here is that of the length header, which is compared before the body is
  // read.
  answerNext(DOWNLOAD, Buffer.alloc(size + 1));
  await expect(run('install')).rejects.toThrow('检查包下载异常');
  // Now the header tells the right length, so the zero bytes get as far as the digest check and
  // fail there.
  const headers = { 'Content-Length': String(size) };
  vi.spyOn(globalThis, 'fetch').mockResolvedValueOnce(
    new Response(Buffer.alloc(size), { headers }),
  );
  await expect(run('install')).rejects.toThrow('检查包校验失败');
  expect(files()).toEqual([]);
});

test('while a pack is installed, only its status is told', async () => {
  const { run } = newProfile();
  const download = Promise.withResolvers<void>();
  cloud.disturbNext(DOWNLOAD, { meanwhile: () => download.promise });
  // The pack is marked as in use before runLanguagePack first awaits, so the lock holds as soon as
  // this call returns.
  const installing = run('install');
  // json is refused because it shares its pack with yml; css below belongs to another pack and
  // goes through.
  await expect(run('check', 'json', '')).rejects.toThrow('检查包正在使用中');
  const others = [await run('status'), await run('remove', 'css')];
  download.resolve();
  expect([...others, await installing].map(({ installed }) => installed)).toEqual([
    false,
    false,
    true,
  ]);
});

describe('a checker', () => {
  const FAILURE = '语法检查未完成，请精简文件后再试。';
  // The source of a program that posts the given expression at once, without waiting for a text.
  const answering = (value: string) =>
    `require('node:worker_threads').parentPort.postMessage(${value})`;

  test('sees nothing of the environment', async () => {
    expect(await runSyntaxCheck(answering('Object.keys(process.env)'), 'js', '')).toEqual([]);
  });

  // A wrong answer, an error and a thread that runs into its heap limit all have to end in the
  // same message, with the test process still alive.
  test.each([
    ['answers no list', answering('{}')],
    ['throws', 'throw new Error()'],
    ['eats memory', 'for (const all = []; ; ) all.push(Array(1e6).fill(1))'],
  ])('fails when it %s', async (_case, program) => {
    await expect(runSyntaxCheck(program, 'js', '')).rejects.toThrow(FAILURE);
  });

  test('is stopped after ten seconds', async () => {
    // The test aborts this signal by hand instead of waiting. The spy has to stand before
    // runSyntaxCheck is called, as that asks for its signal straight away.
    const limit = new AbortController();
    const timeout = vi.spyOn(AbortSignal, 'timeout').mockReturnValueOnce(limit.signal);
    const checking = runSyntaxCheck('for (;;);', 'js', '');
    expect(timeout).toHaveBeenCalledWith(10_000);
    limit.abort();
    await expect(checking).rejects.toThrow(FAILURE);
  });
});
