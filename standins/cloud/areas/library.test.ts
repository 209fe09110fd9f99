/*
 * Checks the file library over HTTP, for an account's own files and for those of the enterprise.
 * Refusals and office pages share one seeded service with a clock that the tests can move. The
 * restart and the large listing use a data file of their own. The helper openLibrary adds the
 * enterprise's id, which selects the shared library when it is sent along.
 */
import { afterAll, expect, test } from 'vitest';
import type { CloudOptions } from '../server.ts';
import { newDataFile, openCloud } from '../testing/areaClient.ts';

/**
 * Six bytes, three for each character; the size and usedBytes expected after the restart come from
 * this.
 */
const base64 = Buffer.from('你好').toString('base64');

/** Any account can ask, in its own library or in that of the enterprise. */
async function openLibrary(...more: [options?: CloudOptions, atEnd?: typeof afterAll]) {
  const cloud = await openCloud('library', ...more);
  const teamId = cloud.state.section('enterprise', { teams: [{ id: '' }] }).teams[0]!.id;
  return { ...cloud, teamId };
}

/**
 * Held in an object so that the running service sees a later change through its now function.
 */
const clock = { now: Date.now() };
// All tests share one service: what is refused or only read changes nothing.
const seeded = await openLibrary({ now: () => clock.now }, afterAll);
seeded.state.createAccount('stranger', 'secret');

// The cut-off row lacks the last of eight base64 characters. The large one decodes to 14,680,064 ×
// 3 / 4 = 11,010,048 bytes.
test.each<[string, string, string, object, number]>([
  ['a name that cannot be downloaded', 'demo', 'upload', { name: '会议 10:30.txt', base64 }, 400],
  ['an empty file', 'demo', 'upload', { name: '空.txt', base64: '' }, 400],
  ['bytes that are cut off', 'demo', 'upload', { name: '一.txt', base64: '5L2g5aW' }, 400],
  ['11 MB', 'demo', 'upload', { name: '大.bin', base64: 'A'.repeat(14_680_064) }, 413],
  ['an unknown folder', 'demo', 'upload', { name: '一.txt', base64, folderId: 'f' }, 404],
  ['a second folder of one name', 'demo', 'createFolder', { name: '合同', parentId: null }, 409],
  ["another's file", 'demo-editor', 'download', {}, 404],
  ['a text online', 'demo', 'openOffice', {}, 400],
  ['a stranger to the enterprise', 'stranger', 'list', { teamId: true }, 404],
  ['a reader', 'demo-reader', 'upload', { teamId: true, name: '一.txt', base64 }, 403],
  ['a reader', 'demo-reader', 'createFolder', { teamId: true, name: '资料', parentId: null }, 403],
])('%s, %s: %s is refused', async (_case, username, action, data, status) => {
  const { ask, teamId } = seeded;
  const { id } = (await ask('demo', 'list')).files[0];
  // In the table teamId: true only marks a row; the real id is spread last and replaces it.
  const place = 'teamId' in data ? { teamId } : {};
  expect(await ask(username, action, { id, ...data, ...place })).toEqual({
    status,
    message: expect.stringMatching(/\p{Script=Han}/u),
  });
});

test('a library keeps its files and folders over a restart, and its quota in mind', async () => {
  const dataFile = newDataFile();
  const { ask, teamId } = await openLibrary({ dataFile });
  const inTeam = (data: object) => ({ teamId, ...data });
  const { folders } = await ask(
    'demo-editor',
    'createFolder',
    inTeam({ name: '报价', parentId: null }),
  );
  const file = inTeam({ name: '报价.txt', base64, returnCreatedId: true });
  const { createdId: id } = await ask('demo-editor', 'upload', file);
  // Two uploads of one name must get separate ids, or the delete below would take the moved file
  // as well.
  const { createdId: sameName } = await ask('demo', 'upload', file);
  await ask('demo-editor', 'moveFile', inTeam({ id, folderId: folders[0].id }));
  await ask('demo-editor', 'delete', inTeam({ id: sameName }));

  const { ask: askLater } = await openLibrary({ dataFile });
  expect(await askLater('demo-reader', 'list', { teamId })).toMatchObject({
    teamId,
    canWrite: false,
    files: [{ id, name: '报价.txt', size: 6, folderId: folders[0].id }],
    usedBytes: 6,
  });
  expect(await askLater('demo-reader', 'download', { teamId, id })).toMatchObject({ id, base64 });
  // The uploads to the enterprise must not show up in the account's own library, which keeps its
  // eight files.
  expect((await askLater('demo', 'list')).files).toHaveLength(8);
});

test.each([
  ['docx', '13242.48 元'],
  ['xlsx', '<td class="figure">242503</td>'],
  ['pptx', '<h3>S1 挂在屏幕上，只照亮桌面</h3>'],
])('the %s of the demonstration opens as a page, for a while', async (extension, content) => {
  const { ask, origin } = seeded;
  const { files } = await ask('demo', 'list');
  const { id } = files.find(({ name }: { name: string }) => name.endsWith(extension));
  const { url } = await ask('demo', 'openOffice', { id });
  // The link is fetched below without any credentials, so its 43-character ending is what opens
  // the page.
  expect(url.replace(origin, '')).toMatch(/^\/orvane\/office\/open\/[\w-]{43}$/);
  expect(await (await fetch(url)).text()).toContain(content);
  // Ten minutes in milliseconds, after which the link must be dead. The clock is not set back, but
  // each row asks for a new link.
  clock.now += 600_000;
  expect((await fetch(url)).status).toBe(404);
});

test('5,000 files are listed, and one more is added, at once', async () => {
  const { ask, origin, controlKey } = await openLibrary({ dataFile: newDataFile() });
  await fetch(`${origin}/__control/library-files`, {
    method: 'POST',
    headers: { 'X-Control-Key': controlKey },
    body: JSON.stringify({ username: 'demo-editor', count: 5_000 }),
  });
  // Taken after the files are made, so that only the upload and the listing it returns are
  // measured. The figures are in microseconds, which puts the limit at one second of processor
  // time.
  const before = process.cpuUsage();
  const { files } = await ask('demo-editor', 'upload', { name: '一.txt', base64 });
  // The work alone: on a busy machine it also waits for a processor.
  const { user, system } = process.cpuUsage(before);
  expect([files.length, user + system < 1_000_000]).toEqual([5_001, true]);
});
