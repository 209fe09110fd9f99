import {
  chmod,
  copyFile,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  realpath,
  rm,
  symlink,
  writeFile,
} from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { deflateSync } from 'node:zlib';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { expectMode } from '../../../tests/expectMode.ts';
import {
  findChangedParts,
  officeFile,
  partText,
  sheetFile,
  wordFile,
} from '../../../tests/officeFiles.ts';
import { CHINESE_FONT, smallPdf } from '../../../tests/smallPdf.ts';
import type { JsonObject } from '../../contracts.ts';
import { openOfficeEditor } from './officeEditor.ts';
import { changeOfficeFile } from './officeFiles.ts';
import { openOfficeMaker } from './officeMaker.ts';

const [maker, editor] = [openOfficeMaker(300), openOfficeEditor(300)];
const icon = join(import.meta.dirname, '../../../src/images/icon.png');
let outside: string;
let folder: string;

beforeEach(async () => {
  outside = await realpath(await mkdtemp(join(tmpdir(), 'office-')));
  folder = join(outside, 'project');
  await mkdir(folder);
  vi.stubEnv('NIMBREL_PATH_ROOT', join(outside, 'data'));
});
afterEach(() => rm(outside, { recursive: true }));

const put = (name: string, content: string | Uint8Array) => writeFile(join(folder, name), content);
const bytesOf = (name: string) => readFile(join(folder, name));

/** The text of the result; that of a failure begins with "!". */
async function call(tool: string, input: JsonObject, signal = new AbortController().signal) {
  const [source, name] = /^(?:create|arrange)_/.test(tool)
    ? [maker, 'orvane-office']
    : [editor, 'computercontroller'];
  const context = { sessionId: 's1', workingDir: folder, signal, notify: () => undefined };
  const {
    content: [first],
    failed,
  } = await source.call(`${name}__${tool}`, input, context);
  return (failed ? '!' : '') + (first?.type === 'content' ? String(first.content['text']) : '');
}

const read = (path: string, part = 1) => call('read_document', { path, part });
const inspect = (tool: string, input: JsonObject) =>
  maker.inspect!(`orvane-office__${tool}`, input, folder);

test('a document is made with its picture, and read again with its structure', async () => {
  await copyFile(icon, join(folder, '图 1.png'));
  const markdown =
    '# 周\u0007报\n\n| 门店 | 收入 |\n|---|---|\n| 一店 | 320 |\n\n![标志](图%201.png)';
  expect(await call('create_document', { path: 'new/a.docx', markdown })).toBe(
    'Created new/a.docx',
  );
  expect(await read('new/a.docx')).toBe('# 周报\n| 门店 | 收入 |\n| 一店 | 320 |\n[Picture]\n标志');
});

test('a file is replaced only on request, through its link and never by half', async () => {
  await put('real.docx', 'old');
  await symlink('real.docx', join(folder, 'a.docx'));
  const input = { path: 'a.docx', markdown: 'new' };
  expect((await inspect('create_document', input)).warning).toBe(
    '已有同名文件，将另存为：a (2).docx',
  );
  const both = await Promise.all([call('create_document', input), call('create_document', input)]);
  expect(both.map((text) => text.split('\n')[0]!).sort()).toEqual([
    'Created a (2).docx',
    'Created a (3).docx',
  ]);

  const replacing = { ...input, overwrite: true };
  expect((await inspect('create_document', replacing)).warning).toContain('将覆盖已有文件：a.docx');
  const stop = new AbortController();
  const stopped = call('create_document', replacing, stop.signal);
  stop.abort();
  expect(await stopped).toMatch(/^!/);
  expect(String(await bytesOf('real.docx'))).toBe('old');

  await chmod(join(folder, 'real.docx'), 0o600);
  expect(await call('create_document', replacing)).toBe('Replaced a.docx');
  expect(await read('real.docx')).toBe('new');
  expectMode(join(folder, 'real.docx'), 0o600);
  expect(await readdir(folder)).toHaveLength(4);
});

test('the user is told of a file or a picture that lies outside the working folder', async () => {
  await symlink(outside, join(folder, 'link'));
  const inspections = await Promise.all([
    inspect('create_document', { path: 'link/a.docx', markdown: 'a' }),
    inspect('create_document', { path: 'a.docx', markdown: '- ![][x]\n\n[x]: link/a.png' }),
    inspect('create_presentation', {
      path: 'a.pptx',
      title: 'a',
      slides: [{ title: 'b', picture: '../a.png' }],
    }),
    editor.inspect!('computercontroller__read_document', { path: 'link/a.pdf' }, folder),
  ]);
  const told = {
    warning: expect.stringContaining(`工作目录之外：${join(outside, 'a.')}`),
    isSensitive: true,
  };
  const named = { ...told, file: join(outside, 'a.pdf') };
  expect(inspections).toEqual([told, told, told, named]);
});

test.each([
  ['create_document', { path: 'a.doc', markdown: 'a' }, 'must end in .docx'],
  [
    'create_document',
    { path: 'a.docx', markdown: '![](https://example.org/a.png)' },
    'Save the picture first',
  ],
  [
    'create_document',
    { path: 'a.docx', markdown: '![](none.png)' },
    'There is no file at none.png',
  ],
  ['create_document', { path: 'a.docx', markdown: '![](b.pdf)' }, 'not a PNG or JPEG'],
  [
    'create_presentation',
    { path: 'a.pptx', title: 'a', slides: [{ title: 'b', text: 'c' }] },
    '"text"',
  ],
  ['read_document', { path: 'b.pdf' }, 'no readable PDF'],
])('%s with %j says what is wrong and writes nothing', async (tool, input, reason) => {
  await put('b.pdf', 'secret');
  expect(await call(tool, input)).toMatch(new RegExp(`^![^]*${reason}`));
  expect(await readdir(folder)).toEqual(['b.pdf']);
});

test('a long text comes in parts that leave nothing out, also beyond what a preview shows', async () => {
  const lines = Array.from({ length: 250 }, (_, index) => `${index}:${'文'.repeat(1_000)}`);
  await put(
    'a.docx',
    await wordFile(lines.map((line) => `<w:p><w:r><w:t>${line}</w:t></w:r></w:p>`).join('')),
  );
  const [first, second, last, beyond] = await Promise.all(
    [1, 2, 9, 10].map((part) => read('a.docx', part)),
  );
  expect(first).toBe([...lines.slice(0, 29), '[There is more: read part 2.]'].join('\n'));
  expect(second).toMatch(/^29:/);
  expect(last).toMatch(/\n249:文+\n\[This is the last part\.]$/);
  expect(beyond).toBe('!The last part is 9.');
});

test('a PDF is read by pages, with the character tables that it does not bring', async () => {
  await put(
    'a.pdf',
    smallPdf('BT /F1 12 Tf 50 700 Td <D6D0CEC4> Tj ET', { font: CHINESE_FONT, pages: 2 }),
  );
  expect(await read('a.pdf')).toBe('[Page 1 of 2]\n中文\n[Page 2 of 2]\n中文');
});

test('a PDF is made of the pages asked for, in their order, or nothing is written', async () => {
  const page = (text: string, options = {}) =>
    smallPdf(`BT /F1 12 Tf 50 700 Td (${text}) Tj ET`, options);
  const form = (value: string, pages: number) => ({
    pages,
    entries: [`/Subtype/Widget/FT/Tx/T(who)/V(${value})/Rect[0 0 90 9]`],
    catalog: `/AcroForm<</Fields[${pages + 6} 0 R]>>`,
  });
  const before = page('C');
  await put('a.pdf', page('A', form('Li', 2)));
  await put('b.pdf', page('B', form('Anna', 1)));
  await put('c.pdf', before);
  await put('layers.pdf', page('', { catalog: '/OCProperties<</OCGs[3 0 R]/D<</OFF[3 0 R]>>>>' }));
  await put('text.pdf', 'text');
  const arrange = (...parts: { path: string; pages?: string }[]) =>
    call('arrange_pdf', { path: 'c.pdf', parts, overwrite: true });
  const refused = await Promise.all([
    arrange({ path: 'a.pdf', pages: '3' }),
    ...['text', 'none', 'layers', 'b'].map((name) =>
      arrange({ path: 'a.pdf' }, { path: `${name}.pdf` }),
    ),
  ]);
  expect(refused).toEqual([
    '!a.pdf has the pages 1 to 2, not "3".',
    '!text.pdf: This is no readable PDF.',
    '!There is no file at none.pdf.',
    expect.stringMatching(/^!layers.pdf has hidden layers/),
    expect.stringMatching(/^!The forms in a.pdf and b.pdf both have a field "who"/),
  ]);
  expect(String(await bytesOf('c.pdf'))).toBe(before);

  await call('arrange_pdf', { path: 'd.pdf', parts: [{ path: 'b.pdf' }, { path: 'c.pdf' }] });
  const parts = [
    { path: 'a.pdf', pages: '2-1' },
    { path: 'c.pdf' },
    { path: 'a.pdf', pages: '1' },
    // Its form stays behind.
    { path: 'd.pdf', pages: '2' },
  ];
  expect(await arrange(...parts)).toBe('Replaced c.pdf (5 pages)');
  expect((await read('c.pdf')).match(/^\w$/gm)).toEqual(['A', 'A', 'C', 'A', 'C']);
});

test('the answer tells that a signature does not hold for another file', async () => {
  const signature = '<</Type/Sig/Filter/Adobe.PPKLite/ByteRange[0 1 2 3]/Contents<00>>>';
  const entries = [`/Subtype/Widget/FT/Sig/T(seal)/V${signature}/Rect[0 0 90 9]`];
  await put('a.pdf', smallPdf('', { entries, catalog: '/AcroForm<</SigFlags 3/Fields[7 0 R]>>' }));
  expect(await call('arrange_pdf', { path: 'b.pdf', parts: [{ path: 'a.pdf' }] })).toBe(
    'Created b.pdf (1 page; digital signatures are void in it)',
  );
});

test('a small PDF that unpacks to a huge one is given up at once', async () => {
  const packed = deflateSync(deflateSync(Buffer.alloc(200_000_000, ' '))).toString('hex');
  const filter = '[/ASCIIHexDecode/FlateDecode/FlateDecode]';
  await put('a.pdf', smallPdf(`${packed}>`, { filter }));
  expect(await call('read_document', { path: 'a.pdf' })).toBe('!The PDF unpacks to too much');
});

test('a small document of more paragraphs than the memory holds is refused, and the next is read', async () => {
  await put('a.docx', await wordFile('<w:p/>'.repeat(1_900_000)));
  await put('b.docx', await wordFile('<w:p><w:r><w:t>周报</w:t></w:r></w:p>'));
  expect(await read('a.docx')).toMatch('!The file holds too much for this tool');
  expect(await read('b.docx')).toBe('周报');
});

test('text is replaced across runs, all of it or none', async () => {
  const runs =
    '<w:r><w:t>毛利</w:t></w:r><w:r><w:rPr><w:b/></w:rPr><w:t>率下降，毛利率</w:t></w:r>';
  const before = await wordFile(`<w:p>${runs}</w:p>`);
  await put('a.docx', before);
  const replace = (...replacements: object[]) =>
    call('replace_text', { path: 'a.docx', replacements });
  const rises = { before: '下降', after: '$&上升' };
  expect(await replace(rises, { before: '毛利率', after: '利润' })).toMatch(/^!.*occurs 2 times/);
  expect(await replace(rises, { before: '没有', after: '' })).toMatch(/^!.*does not occur/);
  expect((await bytesOf('a.docx')).equals(before)).toBe(true);

  expect(await replace(rises, { before: '毛利率', after: '利润', replace_all: true })).toBe(
    'Edited a.docx (3 places)',
  );
  expect(await read('a.docx')).toBe('利润$&上升，利润');
  expect(await findChangedParts(before, await bytesOf('a.docx'))).toEqual(['word/document.xml']);
});

test('a document is edited by its lines, all of it or nothing', async () => {
  const markdown =
    '# 周报\n\n## 完成\n\n1. 登录页\n2. 支付\n\n| 姓名 | 工时 |\n|---|---|\n| 张三 | 32 |\n\n测试';
  await call('create_document', { path: 'a.docx', markdown });
  const before = await bytesOf('a.docx');
  const replace = (...more: object[]) =>
    call('replace_text', {
      path: 'a.docx',
      replacements: [
        { before: '2. 支付', after: '2. 支付\n3. 退款' },
        { before: '张三', after: '张伟' },
        { before: '| 张伟 | 32 |', after: '| 张伟 | 32 |\n| 李四 |  |' },
        { before: '登录页', after: '' },
        { before: '测试', after: '# 测试' },
        ...more,
      ],
    });
  expect(await replace({ before: '测试', after: '测试\n| 一 |' })).toMatch(/^!A new table cannot/);
  expect(await replace({ before: '测试', after: '测试[注1]' })).toMatch(
    /^!\[注1] stands for a note/,
  );
  expect((await bytesOf('a.docx')).equals(before)).toBe(true);
  expect(await replace()).toBe('Edited a.docx (5 places)');
  expect(await read('a.docx')).toBe(
    '# 周报\n# 完成\n1. 支付\n2. 退款\n| 姓名 | 工时 |\n| 张伟 | 32 |\n| 李四 |  |\n# 测试',
  );
  expect(await findChangedParts(before, await bytesOf('a.docx'))).toEqual(['word/document.xml']);
});

test('a slide is copied behind itself, and only the copy gets other texts', async () => {
  const chart = { type: 'bar', categories: ['一月'], series: [{ name: '收入', values: [8] }] };
  const slides = [
    { title: '南区', bullets: ['收入 80 万'], chart, notes: '问好' },
    { title: '其他' },
  ];
  await call('create_presentation', { path: 'a.pptx', title: '汇报', slides });
  const replacements = [
    { before: '南', after: '北' },
    { before: '• 收入 80 万', after: '• 收入 60 万\n• 新店 1 家' },
  ];
  expect(await call('replace_text', { path: 'a.pptx', copy_slide: 2, replacements })).toMatch(
    /the copied chart still shows the old numbers.*the copied slide still has the old speaker notes/,
  );
  expect(await read('a.pptx')).toMatch(
    /# 南区\n• 收入 80 万\n图表[^]*\[Slide 3]\n# 北区\n• 收入 60 万\n• 新店 1 家\n图表[^]*备注：问好\n\[Slide 4]\n# 其他$/,
  );
});

test('cells are set by the places that reading shows, and the totals follow', async () => {
  const rows =
    '<row r="3"><c r="B3"><v>1</v></c><c r="C3"><f t="shared" si="0" ref="C3:D4">B3*$B$3</f><v>1</v></c></row>' +
    '<row r="4"><c r="B4"><v>2</v></c><c r="C4"><f t="shared" si="0"/><v>2</v></c></row>' +
    '<row r="9"><c r="A9"><f t="array" ref="A9">MAX(B3:B4)</f></c></row>';
  await put('a.xlsx', await sheetFile(rows));
  const sheet = /^\[Sheet "(.+?)"/.exec(await read('a.xlsx'))![1];
  const set = (values: JsonObject, name = sheet) =>
    call('set_cells', {
      path: 'a.xlsx',
      sheet: name,
      cells: Object.entries(values).map(([cell, value]) => ({ cell, value })),
    });
  expect(await set({ B3: 5, A9: 1 })).toMatch(/^!Leave out A9\./);
  expect(await set({ 'B3:B4': 5 })).toMatch(/^!B3:B4 is not one cell/);
  expect(await set({ B3: 5 }, 'other')).toContain(`!Set sheet to one of "${sheet}"`);

  await set({ b3: 10, A6: '合计', C6: '=SUM(C3:C4)', D6: '=IFS(C6>1,"高")' });
  expect((await read('a.xlsx')).split('\n').slice(1, 5)).toEqual([
    '| row | A | B | C | D |',
    '| 3 |  | 10 | 100 [=B3*$B$3] |',
    '| 4 |  | 2 | 20 [=…] |',
    '| 6 | 合计 |  | 120 [=SUM(C3:C4)] | 高 [=_xlfn.IFS(C6>1,"高")] |',
  ]);
  expect(await partText(await bytesOf('a.xlsx'), 'xl/workbook.xml')).toContain(
    'fullCalcOnLoad="1"',
  );
});

test('a row added to a list moves its total down, and a row under a table counts in its totals', async () => {
  const [rels, types] = ['xl/_rels/workbook.xml.rels', '[Content_Types].xml'];
  const before = await officeFile('xlsx', {
    'xl/worksheets/sheet1.xml': (text) =>
      text.replace(
        /(?<=<sheetData>).*<\/mergeCells>/s,
        '<row r="1"><c r="A1" s="6"><v>46357</v></c><c r="B1"><v>5</v></c></row>' +
          '<row r="2"><c r="A2" t="str"><v>合计</v></c><c r="B2"><f>SUM(B1:B1)</f><v>5</v></c></row>' +
          '<row r="3"><c r="B3"><f>SUM(Goods[数量])</f><v>12</v></c></row></sheetData>',
      ),
    // A cell in this list that holds no formula would make the workbook damaged.
    'xl/calcChain.xml': '<calcChain><c r="B2" i="1"/><c r="B3"/></calcChain>',
    [rels]: (text) =>
      text.replace('</Rel', '<Relationship Id="c" Type="x/calcChain" Target="calcChain.xml"/>$&'),
    [types]: (text) =>
      text.replace('</Types', '<Override PartName="/xl/calcChain.xml" ContentType="x"/>$&'),
  });
  await put('a.xlsx', before);
  const set = (sheet: string, values: JsonObject) =>
    call('set_cells', {
      path: 'a.xlsx',
      sheet,
      cells: Object.entries(values).map(([cell, value]) => ({ cell, value })),
    });
  // The total of the table can be worked out, so it counts as no open formula.
  expect(await set('清单', { A3: '热饮', B3: 30 })).toMatch(/^Edited a\.xlsx \(2 cells\)\n/);
  expect(await findChangedParts(before, await bytesOf('a.xlsx'))).not.toContain('xl/calcChain.xml');
  expect(await set('清单', { A4: '合计', B4: '=SUM(B2:B3)' })).toBe(
    'Edited a.xlsx (2 cells)\n| 4 | 合计 | 42 [=SUM(B2:B3)] |',
  );
  await set('门店', { A3: '合计', B3: '=SUM(B1:B2)', A2: '2026-12-28', B2: 7 });
  await set('门店', { A4: "'2026-12-29", B4: '=SUM(Goods[数量])', A5: "'7", B5: '=ZZZ(1)' });
  const lines = (await read('a.xlsx')).split('\n');
  expect(lines.slice(2, 7)).toEqual([
    '| 1 | 2026-12-01 | 5 |',
    '| 2 | 2026-12-28 | 7 |',
    '| 3 | 合计 | 12 [=SUM(B1:B2)] |',
    '| 4 | 2026-12-29 | 42 [=SUM(Goods[数量])] |',
    '| 5 | 7 | 未计算 [=ZZZ(1)] |',
  ]);
  const after = await bytesOf('a.xlsx');
  expect(await partText(after, 'xl/worksheets/sheet1.xml')).toMatch(
    /"A4"[^>]*inlineStr.*"A5"[^>]*inlineStr/,
  );
  expect(await findChangedParts(before, after)).toContain('xl/calcChain.xml');
  expect((await partText(after, rels)) + (await partText(after, types))).not.toContain('calcChain');
});

test('rows are added to a list and taken out again, or nothing changes', async () => {
  const columns = [{ header: '项目' }, { header: '金额' }];
  const rows = [
    ['打车', 58.5],
    ['快递', 36],
    ['合计', '=SUM(B2:B3)'],
  ];
  await call('create_workbook', { path: 'a.xlsx', sheets: [{ name: '明细', columns, rows }] });
  const change = (tool: string, input: JsonObject) => call(tool, { path: 'a.xlsx', ...input });
  const lines = async () => (await read('a.xlsx')).split('\n').slice(3);
  const before = await lines();
  const added = {
    below: 3,
    rows: [
      ['餐费', 210],
      [null, '=B4*2'],
    ],
  };
  expect(await change('insert_rows', added)).toBe(
    'Edited a.xlsx (3 cells)\n| 4 | 餐费 | 210 |\n| 5 |  | 420 [=B4*2] |',
  );
  expect(await lines()).toEqual([
    ...before.slice(0, 2),
    '| 4 | 餐费 | 210 |',
    '| 5 |  | 420 [=B4*2] |',
    '| 6 | 合计 | 724.5 [=SUM(B2:B5)] |',
  ]);
  const file = await bytesOf('a.xlsx');
  expect(await change('remove_rows', { rows: '4' })).toMatch(
    /^!Nothing was removed: B5 would lose/,
  );
  expect((await bytesOf('a.xlsx')).equals(file)).toBe(true);
  expect(await change('remove_rows', { rows: '5, 4' })).toBe(
    'Edited a.xlsx (removed: 餐费 | 210; 420)',
  );
  expect(await lines()).toEqual(before);
});

test('who adds to a list is told what leaves the new entry out', async () => {
  const columns = [{ header: '项目' }, { header: '金额' }, { header: '含税' }];
  const rows = [
    ['打车', 58.5, '=B2*2'],
    ['快递', 36, '=B3*2'],
  ];
  await call('create_workbook', { path: 'a.xlsx', sheets: [{ name: '明细', columns, rows }] });
  const set = (cells: JsonObject[]) => call('set_cells', { path: 'a.xlsx', cells });
  expect(await set([{ cell: 'F2', value: '=SUM(B2:B3)' }])).toBe(
    'Edited a.xlsx (1 cell)\nResults: F2 94.5',
  );
  const entry = [
    { cell: 'A4', value: '餐费' },
    { cell: 'B4', value: 210 },
  ];
  expect(await set(entry)).toBe(
    'Edited a.xlsx (2 cells)\n| 4 | 餐费 | 210 |\nNot counted in: F2 =SUM(B2:B3)\n' +
      'Without formula: C4 (C3 =B3*2)',
  );
  expect(await set([{ cell: 'B4', value: 200 }])).toBe('Edited a.xlsx (B4 210 → 200)');
  expect(await set([{ cell: 'B4', value: 6.02e23 }])).toContain('Edited');
  expect(await set([{ cell: 'B4', value: Number('6222021234567894') }])).toContain('as a text');
});

test('rows are named by their places in what was read, also after own changes', async () => {
  await put('a.xlsx', await sheetFile('<row r="1"><c r="A1"><v>1</v></c></row>'));
  const set = (value: number) =>
    call('set_cells', { path: 'a.xlsx', sheet: '门店', cells: [{ cell: 'A2', value }] });
  // A file that nobody has read can still be changed.
  await set(2);
  expect(await set(3)).toBe('Edited a.xlsx (A2 2 → 3)');
  await put('a.xlsx', await sheetFile('<row r="1"><c r="A1"><v>7</v></c></row>'));
  const remove = () => call('remove_rows', { path: 'a.xlsx', sheet: '门店', rows: '1' });
  expect(await remove()).toContain('has changed since you read');
  await read('a.xlsx');
  expect(await remove()).toBe('Edited a.xlsx (removed: 7)');
});

test('a document that the user has changed is not made anew before it was read', async () => {
  const input = { path: 'a.docx', markdown: 'new', overwrite: true };
  await call('create_document', input);
  await put('a.docx', await wordFile('<w:p><w:r><w:t>theirs</w:t></w:r></w:p>'));
  expect(await call('create_document', input)).toContain('has changed since you read');
  expect(await read('a.docx')).toBe('theirs');
  expect(await call('create_document', input)).toBe('Replaced a.docx');
});

test('what another program saves during an edit is kept', async () => {
  await put('a.pptx', await officeFile('pptx'));
  const context = { sessionId: 's1', workingDir: folder, signal: new AbortController().signal };
  const editing = changeOfficeFile('a.pptx', context, async (bytes) => {
    await put('a.pptx', 'theirs');
    return { bytes, detail: '' };
  });
  await expect(editing).rejects.toThrow('Another program saved');
  expect([String(await bytesOf('a.pptx')), await readdir(folder)]).toEqual(['theirs', ['a.pptx']]);
});
