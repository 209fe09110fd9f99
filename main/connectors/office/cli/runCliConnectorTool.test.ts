/*
 * Drives runCliConnectorTool from the call to the started program, with a double for each of
 * Feishu and KDocs and a mocked message box. One temporary folder holds the profile, the exports
 * and the doubles' documents. The doubles record the arguments of each start, which lets a test
 * show that a refused call started nothing. Recorded starts and changed documents carry over from
 * test to test, so the tests compare with an earlier count or look at the latest entries; only the
 * box is reset in between.
 */
import { mkdirSync, mkdtempSync, realpathSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { app, dialog } from 'electron';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { createOfficeTool } from '../../../../standins/services/officeTools/officeTool.ts';
import {
  readDocuments,
  readPicture,
} from '../../../../standins/services/officeTools/storedDocuments.ts';
import { settingsOf, startDouble } from '../../../../standins/services/services.ts';
import type { JsonObject } from '../../../../shared/jsonObject.ts';
import type { CliConnectorId } from './cliConnector.ts';

/**
 * The temporary path can lead through a symbolic link, as on macOS. It is resolved first because
 * tests compare full paths, such as that of chart.png in the box.
 */
const folder = realpathSync(mkdtempSync(join(tmpdir(), 'cli-tools-')));
const at = (...names: string[]) => join(folder, ...names);
app.setPath('userData', at('profile'));
app.setPath('documents', at('Documents'));

const tools = { feishu: at('feishu'), kdocs: at('kdocs') };
const doubles = {
  feishu: await startDouble(await createOfficeTool('feishu', tools.feishu)),
  kdocs: await startDouble(await createOfficeTool('kdocs', tools.kdocs)),
};
for (const [name, value] of Object.entries(settingsOf(Object.values(doubles)))) {
  vi.stubEnv(name, value);
}
/**
 * These imports are dynamic because static ones are evaluated before the statements above, and the
 * paths and variables have to be set by then.
 */
const { cliConnectorTools, runCliConnectorTool } = await import('./runCliConnectorTool.ts');
const { officeProfileDir, runOfficeCli } = await import('../programs/runOfficeCli.ts');
const { accountRevision, assertAccountRevision, switchAccount } =
  await import('../../../cloud/accountSwitch.ts');

/**
 * This is the Feishu profile of the account "lin", the same name that call passes to runOfficeCli,
 * so the two must change together.
 */
const login = officeProfileDir('lin', 'feishu');
mkdirSync(login, { recursive: true });
writeFileSync(join(login, 'feishu-login'), '');
writeFileSync(join(tools.kdocs, 'kdocs-login'), '');

/**
 * Only the parts of a PNG that matter here are filled in: the signature, then the width 320 and
 * the height 200 as big-endian numbers at offsets 16 and 20. Without the signature the content
 * would not match the extension, and the upload would be refused.
 */
const png = Buffer.alloc(64);
png.write('\x89PNG\r\n\x1A\n', 'latin1');
png.writeUInt32BE(320, 16);
png.writeUInt32BE(200, 20);
writeFileSync(at('chart.png'), png);

const ask = vi.spyOn(dialog, 'showMessageBox');
/**
 * The response is the index of a button: 0 cancels and 1 allows, in the order that the test of the
 * deletion checks.
 */
const answer = (response: number) => ask.mockResolvedValue({ response, checkboxChecked: false });
const boxes = () => ask.mock.calls.map(([box]) => box as unknown as Electron.MessageBoxOptions);

beforeEach(() => {
  // The reset also drops the recorded boxes and an implementation set by a test, such as the one
  // that switches the account. Afterwards the user agrees unless a test says otherwise.
  ask.mockReset();
  answer(1);
});

afterAll(async () => {
  await Promise.all(Object.values(doubles).map(({ stop }) => stop()));
  rmSync(folder, { recursive: true, force: true });
});

type Method = Parameters<typeof runCliConnectorTool>[0]['method'];

function call(
  connector: CliConnectorId,
  method: Method,
  tool: string,
  parameters: JsonObject = {},
): Promise<unknown> {
  // The revision is taken anew for each call, so a switch of accounts during a call makes its
  // assertActive throw, while calls begun later are not affected.
  const revision = accountRevision();
  const assertActive = () => assertAccountRevision(revision);
  return runCliConnectorTool({
    connector,
    method,
    tool,
    parameters,
    assertActive,
    gaveUp: new AbortController().signal,
    run: (args, cwd) => runOfficeCli('lin', connector, args, { assertActive, ...(cwd && { cwd }) }),
  });
}

/**
 * Starts that only ask for --help are recorded too, so an unchanged count means that no program
 * ran at all.
 */
const startsOf = (connector: CliConnectorId) =>
  doubles[connector].double.calls().map(({ args }) => args);
const isKnown = (id: string) =>
  readDocuments(tools.feishu, 'feishu').some((each) => each.id === id);

test('the catalogues hold every command that works on documents alone', () => {
  const lark = cliConnectorTools('feishu');
  const kdocs = cliConnectorTools('kdocs');
  const reads = (list: typeof lark) => list.filter(({ write }) => !write).length;
  // These totals follow the command tables, so adding or removing a command there means changing
  // them here.
  expect([lark.length, kdocs.length, reads(kdocs)]).toEqual([358, 640, 66 + 2]);
  expect(lark.some(({ name }) => name === 'drive +sync')).toBe(false);
  expect(lark.find(({ name }) => name === 'docs +media-download')?.write).toBe(true);
  expect(kdocs.slice(0, 5).map(({ name }) => name)).toEqual([
    'read_document',
    'search_documents',
    'create_document',
    'append_document',
    'insert_image',
  ]);
});

test('only a write that came to no good end may have been carried out', async () => {
  const document = 'unknown-document';
  const fail = (method: Method, tool: string, parameters: JsonObject) =>
    call('feishu', method, tool, parameters).catch((error: Error) => error.message);
  // The three ends differ in what is known. A failed read changes nothing, a failed write may have
  // taken effect and carries the advice to read back first, and a command that the program does
  // not know was certainly not carried out.
  const ends = [
    await fail('office_read', 'read_document', { document }),
    await fail('office_write', 'append_document', { document, markdown: '一行' }),
    // The installed program may lack a command of the table.
    await fail('office_write', 'drive +upload', { name: 'a' }),
  ];
  const unfinished = '本机 CLI 未完成请求。请核对账号授权和文档权限。';
  const unknown = '操作可能已经执行，请先用 app_read 读回核对，再决定是否重试。';
  const report = '工具报告：document not found';
  expect(ends).toEqual([
    unfinished + report,
    unfinished + unknown + report,
    expect.stringMatching(/^命令有误，没有执行。.*：unknown command: drive \+upload$/),
  ]);
});

test('a file in the drive is deleted only after the user has agreed', async () => {
  const parameters = { 'file-token': 'docxPlan', type: 'docx' };
  // Earlier tests have left starts behind, so the refusal is shown by an unchanged count, not by
  // an empty list.
  const before = startsOf('feishu').length;
  answer(0);
  await expect(call('feishu', 'office_write', 'drive +delete', parameters)).rejects.toThrow(
    '操作已取消或确认已过期。',
  );
  expect(startsOf('feishu')).toHaveLength(before);
  expect(boxes()[0]).toMatchObject({
    title: 'Orvane · 飞书',
    message: '确认执行飞书操作？',
    buttons: ['取消', '允许本次操作'],
    defaultId: 0,
  });

  answer(1);
  await call('feishu', 'office_write', 'drive +delete', parameters);
  // The flags keep the order of the parameters. The closing --yes is added because the table gives
  // this command the risk "high-risk-write"; a caller cannot pass it.
  expect(startsOf('feishu').at(-1)).toEqual(
    'drive +delete --as=user --file-token=docxPlan --type=docx --yes'.split(' '),
  );
  expect(isKnown('docxPlan')).toBe(false);
});

test('nothing goes out when another account signs in while the box is open', async () => {
  const before = startsOf('feishu').length;
  // The account changes while the box is open, and the answer is still to allow. The check that
  // follows the box must therefore stop the call, and it comes before the answer is looked at.
  ask.mockImplementation(async () => {
    switchAccount('other');
    return { response: 1, checkboxChecked: false };
  });
  const parameters = { 'file-token': 'docxWeekly', type: 'docx' };
  await expect(call('feishu', 'office_write', 'drive +delete', parameters)).rejects.toThrow(
    '账号已变化',
  );
  expect(startsOf('feishu')).toHaveLength(before);
});

const reference = '请直接传入参数内容，不支持 @文件 或标准输入引用。';
const wrongKind = '请核对读写类型，写入须通过 app_write 审批。';
const outputName = '输出文件名只能是单个文件名。';

// Several rows sit close to the border of a rule: a reference behind a space, a lone dash between
// spaces, a flag that the application sets itself, and a host name that merely begins with the
// platform's domain.
test.each<[CliConnectorId, Method, string, JsonObject, string]>([
  [
    'feishu',
    'office_write',
    'create_document',
    { title: '@config.json', markdown: 'a' },
    reference,
  ],
  ['feishu', 'office_read', 'search_documents', { keyword: ' @config.json' }, reference],
  ['feishu', 'office_read', 'docs +fetch', { doc: '@config.json' }, reference],
  ['feishu', 'office_read', 'docs +fetch', { doc: ' - ' }, reference],
  ['feishu', 'office_read', 'docs +fetch', { as: 'bot' }, '该命令不支持参数 as'],
  ['feishu', 'office_read', 'drive +delete', { 'file-token': 'docxWeekly' }, wrongKind],
  ['feishu', 'office_write', 'drive +delete', { path: '/' }, '该命令不支持参数 path'],
  ['feishu', 'office_write', 'minutes +download', { output: '../a.txt' }, outputName],
  ['feishu', 'office_write', 'minutes +download', { output: '.bashrc' }, outputName],
  ['feishu', 'office_write', 'drive +upload', { file: 'a.png' }, '请提供本机文件的绝对路径。'],
  ['feishu', 'office_write', 'read_document', { document: 'a' }, '该操作未在此连接器中开放。'],
  ['feishu', 'office_read', 'drive +sync', {}, '该操作未在此连接器中开放。'],
  [
    ...(['feishu', 'office_read', 'read_document'] as const),
    { document: 'https://feishu.cn.evil.example/docx/a' },
    '请提供该平台的官方文档链接或文件编号。',
  ],
  ['kdocs', 'office_read', 'wps.comments.list', {}, wrongKind],
  [
    'kdocs',
    'office_write',
    'drive.copy_file',
    { local_file: '/a.png' },
    '该金山操作不接受本地文件。',
  ],
  [
    ...(['kdocs', 'office_write', 'insert_image'] as const),
    { document: 'kdocNotes', local_file: at('chart.png'), position: { index: 0 } },
    '请先读取块信息并指定有效的插图位置。',
  ],
])('%s %s %s %j is refused before anybody is asked or a program starts', async (...row) => {
  const [connector, method, tool, parameters, text] = row;
  const before = startsOf(connector).length;
  await expect(call(connector, method, tool, parameters)).rejects.toThrow(text);
  // Both checks are needed: a call could be refused only after the user was bothered, or after a
  // program was started for its usage text.
  expect(ask).not.toHaveBeenCalled();
  expect(startsOf(connector)).toHaveLength(before);
});

test('a document is written, found, extended and read with the simple tools', async () => {
  for (const connector of ['feishu', 'kdocs'] as const) {
    // The text begins with "@" on purpose. A title like that is refused as a reference, but the
    // body of a document has to arrive unchanged.
    const created = await call(connector, 'office_write', 'create_document', {
      title: '发布说明',
      markdown: '@所有人 已发布',
    });
    const found = await call(connector, 'office_read', 'search_documents', { keyword: '发布' });
    expect(found).toContain('发布说明');
    const { url } = JSON.parse(String(created)) as { url: string };
    const more = { document: url, markdown: '第二段' };
    await call(connector, 'office_write', 'append_document', more);
    const text = String(await call(connector, 'office_read', 'read_document', { document: url }));
    // The line break may come as a real one or as the two characters of a JSON escape, depending
    // on how the program answers.
    expect(text).toMatch(/@所有人 已发布(?:\n|\\n)第二段/);
  }
  expect(ask).not.toHaveBeenCalled();
});

test('a picture stands behind its anchor in a Feishu document, with all its bytes', async () => {
  const picture = { document: 'docxWeekly', local_file: at('chart.png') };
  const result = await call('feishu', 'office_write', 'insert_image', {
    ...picture,
    after_block_id: 'blkOpening',
  });
  expect(result).toMatchObject({ verified: true });
  expect(boxes()).toHaveLength(1);
  expect(boxes()[0]).toMatchObject({ message: '允许将此文件发送到飞书？' });
  expect(boxes()[0]?.detail).toContain(at('chart.png'));
  // The program gets a path relative to the call's own folder, where the upload was copied under
  // its own name, and not the user's path.
  expect(startsOf('feishu').flat()).toContain('--file=./chart.png');
  const weekly = readDocuments(tools.feishu, 'feishu').find(({ id }) => id === 'docxWeekly');
  // Index 1 is the place directly behind the opening block, and comparing the whole buffer shows
  // that no byte was lost on the way.
  expect(readPicture(tools.feishu, weekly?.blocks[1]?.picture ?? '')).toEqual(png);

  // The picture is added before the missing anchor makes the move fail. The call therefore
  // resolves with a warning against another upload instead of rejecting.
  const lost = await call('feishu', 'office_write', 'insert_image', {
    ...picture,
    after_block_id: 'blkGone',
  });
  expect(lost).toMatchObject({ verified: false, message: expect.stringContaining('勿重复上传') });
});

test('a picture reaches a KDocs document at its end, at a place and in a text', async () => {
  const picture = { document: 'kdocNotes', local_file: at('chart.png') };
  const insert = (more: JsonObject) =>
    call('kdocs', 'office_write', 'insert_image', { ...picture, ...more });
  const notes = () => readDocuments(tools.kdocs, 'kdocs').find(({ id }) => id === 'kdocNotes')!;

  await insert({});
  const markdown = notes().blocks.at(-1)?.text;
  // Without a position the picture travels as Markdown, with its bytes in a data address, and
  // becomes the text of the last block.
  expect(markdown).toBe(`![](data:image/png;base64,${png.toString('base64')})`);
  // Positions count from 1 here: the picture lands in blocks[0], and an index of 0 is among the
  // refused calls above.
  expect(await insert({ position: { index: 1 } })).toMatchObject({ verified: true });
  expect(readPicture(tools.kdocs, notes().blocks[0]?.picture ?? '')).toEqual(png);
  await insert({ kind: 'wps' });
  expect(readPicture(tools.kdocs, notes().blocks.at(-1)?.picture ?? '')).toEqual(png);
  expect(ask).toHaveBeenCalledTimes(3);
});

test('long parameters reach the KDocs tool through a file that is gone afterwards', async () => {
  // The frame is the length of the JSON around an empty content. A content of length minus frame
  // letters, none of which needs escaping, makes the whole JSON exactly as long as asked.
  const frame = JSON.stringify({ file_id: 'kdocNotes', content: '' }).length;
  const insert = (length: number) =>
    call('kdocs', 'office_write', 'otl.insert_content', {
      file_id: 'kdocNotes',
      content: 'a'.repeat(length - frame),
    });
  await insert(11_999);
  expect(startsOf('kdocs').at(-1)?.slice(0, 3)).toEqual(['otl', 'insert-content', '--args']);
  // One character more moves the parameters from the command line to a file: 11,999 still go as
  // --args, 12,000 do not.
  await insert(12_000);
  expect(startsOf('kdocs').at(-1)).toEqual(['otl', 'insert-content', '--file', 'request.json']);
  const { blocks } = readDocuments(tools.kdocs, 'kdocs').find(({ id }) => id === 'kdocNotes')!;
  expect(blocks.at(-1)?.text).toHaveLength(12_000 - frame);
});

test('the flags that no table names come from the installed program', async () => {
  const name = 'drive +list-comments';
  await call('feishu', 'office_read', name, { 'file-token': 'docxWeekly' });
  // The first use costs two starts, one for the usage text and one for the command itself. What
  // was learned stays in the module for later calls.
  expect(startsOf('feishu').slice(-2)).toEqual([
    ['drive', '+list-comments', '--help'],
    ['drive', '+list-comments', '--as=user', '--file-token=docxWeekly'],
  ]);
  // "profile" belongs to the flags that the application keeps for itself, so it is refused
  // whatever the usage text says.
  await expect(call('feishu', 'office_read', name, { profile: 'b' })).rejects.toThrow(
    '该命令不支持参数 profile',
  );
  const help = await call('feishu', 'office_tool_help', name);
  expect(help).toMatchObject({
    usage: expect.stringContaining('--page-size'),
    inputSchema: { properties: { 'file-token': {}, 'page-size': {} } },
  });
});

test('what a command exports stays where the user finds it', async () => {
  const answered = await call('feishu', 'office_write', 'minutes +download', {
    'minute-tokens': 'm1',
    output: '周会 录音（1）.txt',
  });
  const { files } = answered as { files: string[] };
  expect(files).toHaveLength(1);
  // The dots between the folder names match the separator of either kind of system, and \w+ covers
  // the random end of the folder's name.
  expect(files[0]).toMatch(/Documents.Orvane.Exports.Orvane-\w+.周会 录音（1）\.txt$/);
  expect(readFileSync(files[0]!, 'utf8')).toBe('（演示录音）');
});

test('the programs see only what they need of the environment', () => {
  // This looks at the starts recorded by the tests above, so it belongs at the end, where it
  // covers them all.
  const seen = Object.values(doubles).flatMap(({ double }) => double.calls());
  const variables = new Set(seen.flatMap((each) => each.variables));
  expect(variables).not.toContain('HOME');
  expect(variables).not.toContain('ORVANE_ORIGIN_MAP');
});
