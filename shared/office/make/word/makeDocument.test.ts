import { expect, test } from 'vitest';
import { officeLines } from '../../../../agent-server/extensions/office/jobs/officeLines.ts';
import { partText } from '../../../../tests/officeFiles.ts';
import { parseXml, xmlAttributeByLocalName, xmlElements, xmlText } from '../../xmlParts.ts';
import { makeDocument } from './makeDocument.ts';
import { listPictures } from './markdownTokens.ts';

async function partOf(markdown: string, path = 'word/document.xml') {
  return parseXml(await partText(await makeDocument(markdown, new Map()), path), 'not XML');
}

async function paragraphsOf(markdown: string, ...settings: string[]): Promise<string[][]> {
  return xmlElements(await partOf(markdown), 'p').map((paragraph) => [
    xmlText(paragraph),
    ...settings.map((name) => xmlAttributeByLocalName(xmlElements(paragraph, name)[0], 'val')),
  ]);
}

test.each([
  ['# a\n## b\n### c', ['Title', 'Heading1', 'Heading2']],
  ['# a\n## b\n# c', ['Heading1', 'Heading2', 'Heading1']],
  ['> a\n\n```\nb\n```', ['Quote', 'Code']],
])('%j gets real styles', async (markdown, styles) => {
  expect((await paragraphsOf(markdown, 'pStyle')).map(([, style]) => style)).toEqual(styles);
});

test('lists are real, and each numbered one counts for itself', async () => {
  const items = await paragraphsOf('1. a\n   - b\n2. c\n\n---\n\n1. d\n2. e', 'ilvl', 'numId');
  const [a, b, c, , d] = items.map(([, , list]) => list);
  expect(items.map(([text, level]) => text! + level!)).toEqual(['a0', 'b1', 'c0', '', 'd0', 'e0']);
  expect([a === c, a === b, a === d]).toEqual([true, false, false]);
});

test.each([
  ['9. Januar\n20. März\n21. März\n1. Mai', ['9.', '20.', '21.', '1.']],
  ['15. Mai\n15. Juni', ['15.', '15.']],
  ['1. a\n1. b\n1. c', ['1.', '2.', '3.']],
])('%j keeps its numbers, unless each is the first one', async (markdown, numbers) => {
  const lines = await officeLines(await makeDocument(markdown, new Map()), 'docx');
  expect(lines.map((line) => line.split(' ')[0])).toEqual(numbers);
});

test('only numbers that count on make a list, also behind a table', async () => {
  const markdown =
    '<p align="right">1. Mai 2026</p>\n\n20. März\n\n# a\n\n1. b\n\n|c|\n|-|\n\n2. d\n5. e\n\n# f\n\n1. Mai';
  const all = await paragraphsOf(markdown, 'jc', 'numId');
  const list = all.find(([text]) => text === 'b')![2]!;
  expect(list).not.toBe('');
  expect(all.filter(([text]) => /\d|[bd]/.test(text!))).toEqual([
    ['1. Mai 2026', 'right', ''],
    ['20. März', '', ''],
    ['b', '', list],
    ['d', '', list],
    ['5. e', '', ''],
    ['1. Mai', '', ''],
  ]);
});

test('points below a single typed number stand further in', async () => {
  expect(await paragraphsOf('3. a\n   - b\n\nc', 'ilvl')).toEqual([
    ['3. a', ''],
    ['b', '1'],
    ['c', ''],
  ]);
});

test('a text is a link to a source, and those that are only named stay to be read', async () => {
  const sources = '[1]: https://a.example\n[2]: https://b.example';
  expect(await paragraphsOf(`a [1], [b][2]\n\n${sources}`)).toEqual([['a [1], b'], [sources]]);
  expect(await paragraphsOf(`[a][1], [b][2]\n\n${sources}`)).toEqual([['a, b']]);
  expect(await paragraphsOf(`[a][1], [b][2], 12[1][2] ([1][1])\n\n${sources}`)).toEqual([
    ['a, b, 12[1][2] ([1])'],
  ]);
});

test('a row whose last cells would be lost is refused', async () => {
  const table = (row: string) => paragraphsOf(`| a | b |\n|---|---|\n${row}`);
  await expect(table('| 1 | x|y |')).rejects.toThrow('write \\|');
  expect((await table('| 1 | x\\|y | |')).flat()).toContain('x|y');
});

test.each([
  ['**注意：**正文，**又：**一处', '注意：正文，又：一处'],
  ['R&D &amp; <成本> 1 < 2 \\*', 'R&D & <成本> 1 < 2 *'],
  ['`**a** &amp;`', '**a** &amp;'],
  ['a<br>b\nc', 'a\nb\nc'],
  ['- [x] a', '☑ a'],
  ['CURRENT', 'CURRENT'],
  ['工期 3~5 天，保修 7~9 个月', '工期 3~5 天，保修 7~9 个月'],
  ['3*4*5 = 60，改 __init__.py', '3*4*5 = 60，改 __init__.py'],
  ['Kolleg*innen und Freund*innen', 'Kolleg*innen und Freund*innen'],
  ['单价*数量*折扣，发表在*Nature*上', '单价*数量*折扣，发表在Nature上'],
  ['手机 138****5678，尾号****12，**勿泄露**', '手机 138****5678，尾号****12，勿泄露'],
  ['卡号 6222-****-****-1234，**勿泄露**', '卡号 6222-****-****-1234，勿泄露'],
  ['**张****-一等奖', '张**-一等奖'],
  ['签字：________，日期：________。', '签字：________，日期：________。'],
  ['[^1]: 不含税', '[^1]: 不含税'],
  ['2 &times; 3 &#8212; &copy;', '2 × 3 — ©'],
  ['- 15. Mai: Start', '15. Mai: Start'],
  ['- > 90 %', '> 90 %'],
  ['____\n____', '____\n____'],
  ['a [1]\n[1]: https://a.example', 'a [1]\n[1]: https://a.example'],
])('%j reads %j', async (markdown, text) => {
  expect(await paragraphsOf(markdown)).toEqual([[text]]);
});

test.each([
  ['a\n<p align="right">**b**<br>\n2026年</p>c', ['a', ''], ['b\n2026年', 'right'], ['c', '']],
  ['<div style="text-align: right">\n\n    a\n\nb\n</div>', ['a', 'right'], ['b', 'right']],
  ['<div align="right">\n  <p>a</p>\n  <p>b</p>\n</div>', ['a', 'right'], ['b', 'right']],
  ['<center>a</center>', ['a', 'center']],
  ['<p style="margin-right: 1px">a</p>', ['<p style="margin-right: 1px">a</p>', '']],
])('%j says where its lines stand', async (markdown, ...lines) => {
  expect(await paragraphsOf(markdown, 'jc')).toEqual(lines);
});

test('a picture among aligned lines is found', () => {
  expect(listPictures('<p align="right">![](seal.png)</p>')).toEqual(['seal.png']);
});

test('a centred heading at the start is the title', async () => {
  expect(await paragraphsOf('<h1 align="center">a</h1>\n\n## b', 'pStyle', 'jc')).toEqual([
    ['a', 'Title', 'center'],
    ['b', 'Heading1', ''],
  ]);
});

test('Chinese sentences begin further in, unlike headings, addresses, names and verses', async () => {
  const sentences = [
    '我们走访了三地。',
    '妈妈说：“快来！”',
    '这让我明白了：只要坚持，就能成功。',
    '床前明月光，',
    '特此通知',
    '具体安排如下：',
    '此致\n敬礼！',
    '顺颂',
  ];
  const others = [
    '各部门、各分公司：',
    '尊敬的李老师，',
    '敬礼！',
    '商祺！',
    '一、放假时间',
    '二、加强值守，确保安全',
    '地址：北京市海淀区，三号楼',
    '2026年12月30日',
    '床前明月光，\n疑是地上霜。',
    'See 北京, then go on.',
    '会議は三月に行われます。',
    '　　已经缩进。',
  ];
  const document = await partOf([...sentences, ...others].join('\n\n'));
  const indented = xmlElements(document, 'p').filter((one) => xmlElements(one, 'ind').length > 0);
  expect(indented.map(xmlText)).toEqual(sentences);
});

test('what stands in a list, a quote or at the right begins where they do', async () => {
  const document = await partOf('- 甲。\n\n  乙。\n\n> 丙。\n\n<p align="right">丁。</p>');
  const lengths = xmlElements(document, 'ind').map((one) =>
    xmlAttributeByLocalName(one, 'firstLine'),
  );
  expect(lengths.join('')).toBe('');
});

test.each([
  ['a[^1] b[^x]\n\n---\n\n## 注释\n\n[^1]: **c**\n[^x]: d\n    e', ['a b'], [' c', ' d\ne']],
  ['| a[^1] |\n|---|\n| b[^1] |\n\n[^1]: c', ['a', 'b', ''], [' c', ' c']],
  ['a[^2]\n\n```\n[^1]: b\n```\n\n`[^1]`\n\n[^1]: c', ['a[^2]', '[^1]: b', '[^1]', '[^1]: c'], []],
  ['a[^1]\n\n[^1]: b[^1]\n\n[^1]: c', ['a', '[^1]: c'], [' b[^1]']],
  ['a[^1]\n\n## b\n\n[^1]: c', ['a', 'b'], [' c']],
])('%j has its notes below the page', async (markdown, texts, notes) => {
  const below = xmlElements(await partOf(markdown, 'word/footnotes.xml'), 'p').map(xmlText);
  expect([await paragraphsOf(markdown), below.slice(2)]).toEqual([
    texts.map((text) => [text]),
    notes,
  ]);
});

test.each([
  ['Kind regards,  \nA. Miller', ['Kind regards,', '', 'A. Miller']],
  ['Mit freundlichen Grüßen\n\nA. Müller', ['Mit freundlichen Grüßen', '', 'A. Müller']],
  ['Ort\n\n\n\nName\n\n<br>\n\nb', ['Ort', '', 'Name', '', 'b']],
  ['a\n\n\n\n## b\n\n\n\nc', ['a', 'b', 'c']],
])('%j leaves room to sign', async (markdown, texts) => {
  expect(await paragraphsOf(markdown)).toEqual(texts.map((text) => [text]));
});

test.each([
  ['1.148.200', 'right'],
  ['380,00 €', 'right'],
  ['1 250,00 €', 'right'],
  ['CHF 1.200', 'right'],
  ['-', 'left'],
  ['12.05.2027', 'left'],
  ['0711 555 0123', 'left'],
])('%s and its heading stand %s', async (text, side) => {
  const table = `| Pos. | a | b |\n|---|---|---|\n| 1 | c | ${text} |\n| 2 | d | |`;
  const cells = await paragraphsOf(table, 'jc');
  expect(cells.slice(0, 6).map(([, place]) => place)).toEqual(
    Array(2).fill(['left', 'left', side]).flat(),
  );
});

test.each([
  ['| 序号 | 签名 |\n|---|---|\n| 1 | |\n| 2 | |', [false, true, true]],
  ['| a | b |\n|---|---|\n| c | d |\n| | |', [false, false, true]],
  ['| a | 备注 |\n|---|---|\n| c | |', [false, false]],
  ['| | |\n|---|---|\n| a | b |', [false]],
  ['| 姓名 | | 性别 | |\n|---|---|---|---|\n| 民族 | | 电话 | |', [true, true]],
])('%j has room to write where it is empty', async (markdown, isHigh) => {
  const rows = xmlElements(await partOf(markdown), 'tr');
  expect(rows.map((row) => xmlElements(row, 'trHeight').length > 0)).toEqual(isHigh);
});

test.each([
  ['Die Milch und das Brot', 'de-DE', 'en-US'],
  ['Käse, Wurst', 'de-DE', 'en-US'],
  ['Les œufs et le lait', 'fr-FR', 'en-US'],
  ['联系 lilei@example.com', 'en-US', 'zh-CN'],
])('%j is spelled in its own language', async (markdown, latin, eastAsian) => {
  const [language] = xmlElements(await partOf(markdown, 'word/styles.xml'), 'lang');
  const read = (name: string) => xmlAttributeByLocalName(language, name);
  expect([read('val'), read('eastAsia')]).toEqual([latin, eastAsian]);
});

test.each(['<!-- page break -->', '\\newpage', '<div style="page-break-after: always"></div>'])(
  '%s starts a new page, but leaves none empty',
  async (mark) => {
    const document = await partOf([mark, 'a', mark, mark, 'b', mark].join('\n\n'));
    const pages = xmlElements(document, 'p').map(
      (paragraph) => xmlText(paragraph) || xmlElements(paragraph, 'pageBreakBefore').length,
    );
    expect(pages).toEqual(['a', 1, 'b']);
  },
);

test('a wide table takes what belongs to it to a page on its side, and no figure breaks', async () => {
  const table = ['金额 |', '--- |', '9,836,400.5 |'].map((cell) => `| ${cell.repeat(12)}`);
  const around = ['正文', '## 明细', '如下：', table.join('\n'), '不含税', '## 结尾'];
  const markdown = around.join('\n\n');
  const xml = await partText(await makeDocument(markdown, new Map()), 'word/document.xml');
  const pages = xml.split('</w:sectPr>').slice(0, -1);
  const seen = pages.map((page) => [
    /orient="(\w+)"/.exec(page)![1],
    ...['明细', '9,836', '结尾'].filter((text) => page.includes(text)),
  ]);
  expect(seen).toEqual([['portrait'], ['landscape', '明细', '9,836'], ['portrait', '结尾']]);
  const lengthOf = (pattern: RegExp) => Number(pattern.exec(xml)![1]);
  const room =
    lengthOf(/<w:gridCol w:w="(\d+)"/) - 2 * lengthOf(/<w:left w:type="dxa" w:w="(\d+)"/);
  const digit = lengthOf(/<w:sz w:val="(\d+)"/) * 10 * 0.55;
  expect(room).toBeGreaterThan('9836400.5'.length * digit);
});

test('only links to the web can be pressed', async () => {
  const links = await partOf(
    '[a](https://example.org/?a&b) [b](file://host/a.exe) 见 https://example.org/x，再看 [c](https://example.org/c d.pdf)',
    'word/_rels/document.xml.rels',
  );
  const outer = xmlElements(links, 'Relationship').filter((link) =>
    link.getAttribute('TargetMode'),
  );
  expect(outer.map((link) => link.getAttribute('Target'))).toEqual([
    'https://example.org/?a&b',
    'https://example.org/x',
    'https://example.org/c%20d.pdf',
  ]);
});
