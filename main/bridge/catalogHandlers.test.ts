import { hash } from 'node:crypto';
import { existsSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import JSZip from 'jszip';
import { beforeEach, describe, expect, test } from 'vitest';
import { mediaPackage } from '../../standins/cloud/market/mediaPackage.ts';
import { answerNext, chatCaller, cloud, folder } from './testing/coreWithCloud.ts';

const { catalogHandlers: handlers } = await import('./catalogHandlers.ts');

const caller = chatCaller();
const APPS = '/orvane/apps/catalog.json';
const SKILLS = '/orvane/skills/catalog-v2.json';
const [app] = await handlers.orvaneGetAppCatalog(caller, 'office');
const [skill] = await handlers.orvaneGetSkillCatalog(caller, ['weekly-report']);

test('of the first ten notices the sound ones are told, with nothing but their fields', async () => {
  const notice = { id: 'a'.repeat(32), title: '示例', body: '', action: 'none', auto: false };
  const unsound = [{ action: 'open' }, { auto: 1 }, { id: 'A' }, { title: 'a'.repeat(61) }];
  const changes = [...unsound, ...Array.from({ length: 7 }, () => ({ link: 'x' }))];
  answerNext(
    '/orvane/notices.json',
    changes.map((change) => ({ ...notice, ...change })),
  );
  expect(await handlers.getOrvaneNotices()).toEqual(Array.from({ length: 6 }, () => notice));
});

test('listings tell the size of instructions, and an entry asked for by id has them', async () => {
  const apps = await handlers.orvaneGetAppCatalog(caller);
  const skills = await handlers.orvaneGetSkillCatalog(caller);
  expect([apps.length, skills.length]).toEqual([5, 15]);
  expect(apps[0]).toEqual({ ...app, instructions: '', instructionSize: app!.instructions.length });
  const used = apps.flatMap((entry) => entry.skills);
  expect(await handlers.orvaneGetSkillCatalog(caller, used)).toHaveLength(new Set(used).size);
  answerNext(SKILLS, '', 404);
  expect((await handlers.orvaneGetSkillCatalog(caller))[0]).toEqual(skill);
  await expect(handlers.orvaneGetAppCatalog(caller, '../a')).rejects.toThrow('应用编号无效');
  await expect(handlers.orvaneGetSkillCatalog(caller, ['a,b'])).rejects.toThrow('技能编号无效');
});

test.each<[string, object[]]>([
  ['应用目录数量无效', Array.from({ length: 101 }, (_, place) => ({ id: `a${place}` }))],
  ['应用标识重复', [{}, { id: ' office ' }]],
  ['应用或技能标识无效', [{ skills: ['A'] }]],
  ['应用图标地址无效', [{ icon: 'https://example.org:8443/a.png' }]],
  ['应用图标地址无效', [{ icon: 'https://10.0.0.1/a.png' }]],
  ['应用版本无效', [{ revision: -1 }]],
  ['应用目录文本无效', [{ description: undefined }]],
  ['应用目录文本无效', [{ categories: [{ title: '甲', tasks: [{ title: '乙', prompt: ' ' }] }] }]],
])('apps are refused as a whole: %s', async (text, changes) => {
  answerNext(APPS, { version: 1, apps: changes.map((change) => ({ ...app, ...change })) });
  await expect(handlers.orvaneGetAppCatalog(caller)).rejects.toThrow(text);
});

test('Sorvel has no skills, and a remote skill no extension of its own choosing', async () => {
  answerNext(APPS, { version: 1, apps: [{ ...app, id: 'sorvel' }] });
  const remote = { kind: 'remote', extension: 'developer', endpoint: 'https://A.example:443' };
  answerNext(SKILLS, { version: 1, skills: [{ ...skill, ...remote }] });
  expect([
    await handlers.orvaneGetAppCatalog(caller),
    await handlers.orvaneGetSkillCatalog(caller),
  ]).toMatchObject([
    [{ skills: [] }],
    [{ extension: 'orvane-remote-weekly-report', endpoint: 'https://a.example/' }],
  ]);
});

test.each<[string, object, object?, string[]?]>([
  ['技能目录包含无效条目', { category: '其他' }],
  ['技能类型无效', { kind: 'script' }],
  ['技能目录包含未知的本地扩展', { kind: undefined, extension: 'developer' }],
  ['必须使用公开的 HTTPS 地址', { kind: 'remote', endpoint: 'https://127.0.0.1/mcp' }],
  ['技能分页无效', {}, { after: '0' }],
  ['目录有变化，请重新加载', { id: 'web-search' }, { after: '1' }],
  ['技能指令无效', { instructions: '', instructionSize: 9 }, {}, ['weekly-report']],
  ['所选技能已更新或下架', {}, {}, ['weekly-report', 'gone']],
])('skills are refused as a whole: %s', async (text, change, page, ids) => {
  answerNext(SKILLS, { version: 1, skills: [{ ...skill, ...change }], ...page });
  await expect(handlers.orvaneGetSkillCatalog(caller, ids)).rejects.toThrow(text);
});

describe('the media package', () => {
  const packages = join(folder, '.orvane', 'market', 'media-operations');
  const installed = () => (existsSync(packages) ? readdirSync(packages) : []);
  const ask = async (operation: 'check' | 'install', revision = 1) =>
    handlers.orvaneMediaSkill(caller, revision, operation);
  beforeEach(() => rmSync(packages, { recursive: true, force: true }));

  function publish(bytes: Buffer, { digest = hash('sha256', bytes), origin = cloud.origin } = {}) {
    const path = `/orvane/updates/win-x64/skills/media-operations-${digest}.zip`;
    const entry = { ...skill, id: 'media-operations', revision: 1, instructions: origin + path };
    answerNext(SKILLS, { version: 1, skills: [entry] });
    answerNext(path, bytes);
  }

  async function publishChanged(change: (archive: JSZip) => unknown) {
    const archive = await JSZip.loadAsync((await mediaPackage()).bytes);
    change(archive);
    const level = { compression: 'DEFLATE', compressionOptions: { level: 1 } } as const;
    publish(await archive.generateAsync({ type: 'nodebuffer', ...level }));
  }

  test('is installed once, also by two windows at a time, and a damaged one is not replaced', async () => {
    await expect(ask('install', 2)).rejects.toThrow('媒体运营已更新，请刷新技能市场');
    expect(await ask('check')).toBe(false);
    expect(await Promise.all([ask('install'), ask('install')])).toEqual([true, true]);
    expect([await ask('check'), installed()]).toEqual([true, [expect.stringMatching(/^\w{16}$/)]]);
    rmSync(join(packages, installed()[0]!, 'wx-creator', 'SKILL.md'));
    expect(await ask('check')).toBe(false);
    await expect(ask('install')).rejects.toThrow('媒体运营文件不完整');
  });

  const zeros = (mebibytes: number) => Buffer.alloc(mebibytes * 1024 * 1024);
  test.each<[string, () => unknown]>([
    ['发布包地址无效', () => publish(zeros(0), { origin: 'https://example.org' })],
    ['发布包校验失败', () => publish(zeros(1), { digest: 'a'.repeat(64) })],
    ['发布包过大', () => publish(zeros(17))],
    ['发布包路径异常', () => publishChanged((zip) => zip.file('other/a.js', 'a'))],
    ['发布包路径异常', () => publishChanged((zip) => zip.file('wx-creator/../dy-creator/a', 'a'))],
    ['发布包路径异常', () => publishChanged((zip) => zip.file('wx-creator/..\\..\\a', 'a'))],
    ['解压大小异常', () => publishChanged((zip) => zip.file('wx-creator/a', zeros(65)))],
    ['发布包不完整', () => publishChanged((zip) => zip.file('dy-creator/SKILL.md', ''))],
  ])('%s leaves no folder', async (text, prepare) => {
    await prepare();
    await expect(ask('install')).rejects.toThrow(`媒体运营${text}`);
    expect(installed()).toEqual([]);
  });
});
