import { diffArrays } from 'diff';
import { expect, test } from 'vitest';
import { officeLines } from '../../../../agent-server/extensions/office/jobs/officeLines.ts';
import { partText, wordFile } from '../../../../tests/officeFiles.ts';
import { makePresentation } from '../../make/slides/makePresentation.ts';
import { makeDocument } from '../../make/word/makeDocument.ts';
import { openEditablePackage } from '../editablePackage.ts';
import { LineEditor } from './lineEditor.ts';
import { replaceTexts } from './replaceText.ts';

const BODY = 'word/document.xml';

async function replace(bytes: Uint8Array, kind: 'docx' | 'pptx', before: string, after: string) {
  const file = await openEditablePackage(bytes);
  const editor = await LineEditor.open(file, kind);
  expect(editor.replace({ before, after })).toBe(1);
  editor.write();
  return file.zip.generateAsync({ type: 'uint8array' });
}

/** What the new text has more begins with "+", what it lacks with "-". */
async function findChange(old: Uint8Array, kind: 'docx' | 'pptx', before: string, after: string) {
  const changed = await replace(old, kind, before, after);
  const changes = diffArrays(await officeLines(old, kind), await officeLines(changed, kind));
  return changes.flatMap(({ added, removed, value }) =>
    added || removed ? value.map((line) => (added ? '+' : '-') + line) : [],
  );
}

const report = await makeDocument(
  '# 周报\n\n## 完成\n\n1. 登录页\n2. 支付\n\n细节如下，支付功能已经在三个城市上线，其余城市下周开始。\n\n- 甲\n- 乙\n  - 丙\n\n| 姓名 | 工时 |\n|---|---|\n| 张三 | 32 |\n| 合计 | 32 |\n\n## 计划\n\n测试',
  new Map(),
);

test.each([
  ['an item', '2. 支付', '2. 支付\n3. 退款\n', ['+3. 退款']],
  ['an item, without its number', '支付', '支付\n退款', ['+3. 退款']],
  ['an item with the signs of Markdown', '- 甲', '- 甲\n\n    - **子**', ['+  – 子']],
  ['a list that begins anew', '测试', '测试\n1. 一\n2. 二', ['+1. 一', '+2. 二']],
  ['a list of its own below another', '2. 支付', '2. 支付\n1. 一\n2. 二', ['+1. 一', '+2. 二']],
  ['a chapter below a table', '# 计划', '# 风险\n# 计划', ['+# 风险']],
  [
    'a line end within a text',
    '细节如下，',
    '细节如下。\n',
    [
      '-细节如下，支付功能已经在三个城市上线，其余城市下周开始。',
      '+细节如下。',
      '+支付功能已经在三个城市上线，其余城市下周开始。',
    ],
  ],
  ['a section in front', '## 完成', '## 风险\n\n1. 延期\n\n## 完成', ['+# 风险', '+1. 延期']],
  [
    'a row',
    '| 合计 | 32 |',
    '| 李四 | 8 |\n| 合计 | 40 |',
    ['-| 合计 | 32 |', '+| 李四 | 8 |', '+| 合计 | 40 |'],
  ],
  ['a row in its own spelling', '|张三|32|', '|张三|32|\n|---|---|\n|李四|8|', ['+| 李四 | 8 |']],
  ['a text behind a table', '| 合计 | 32 |', '| 合计 | 32 |\n以上。', ['+以上。']],
  ['a piece of a line, and one more', '细节如下', '细节如下\n另有说明。', ['+另有说明。']],
  [
    'two paragraphs in the place of one',
    '如下，支付',
    '如下。\n支付',
    [
      '-细节如下，支付功能已经在三个城市上线，其余城市下周开始。',
      '+细节如下。',
      '+支付功能已经在三个城市上线，其余城市下周开始。',
    ],
  ],
  ['an item on another level', '  – 丙', '• 丙', ['-  – 丙', '+• 丙']],
  ['an item on a level in its own spelling', '- 丙', '- 丙\n- 丁', ['+  – 丁']],
  ['an item below another', '• 甲\n• 乙', '• 甲\n  • 乙', ['-• 乙', '+  – 乙']],
  ['an item that becomes a text', '• 甲', '甲', ['-• 甲', '+甲']],
  ['boxes to tick', '• 甲\n• 乙', '☑ 甲\n☐ 乙', ['-• 甲', '-• 乙', '+• ☑ 甲', '+• ☐ 乙']],
  ['numbers for bullets', '• 甲\n• 乙', '1. 甲\n2. 乙', ['-• 甲', '-• 乙', '+1. 甲', '+2. 乙']],
  ['a chapter with the signs of Markdown', '测试', '测试\n\n## 风险\n\n无', ['+# 风险', '+无']],
  ['chapters with one "#" more', '# 计划', '## 风险\n\n无\n\n## 计划', ['+# 风险', '+无']],
  ['a subsection, the first of its kind', '测试', '测试\n\n## 一\n# 二', ['+## 一', '+# 二']],
  ['a chapter with another name', '计划', '## 下周', ['-# 计划', '+# 下周']],
  ['a chapter that becomes a subsection', '# 计划', '## 计划', ['-# 计划', '+## 计划']],
  ['whole lines that go', '1. 登录页\n2. 支付', '1. 支付', ['-1. 登录页', '-2. 支付', '+1. 支付']],
])('a document gets %s', async (_, before, after, change) => {
  expect(await findChange(report, 'docx', before, after)).toEqual(change);
});

const run = (text: string, look = '') =>
  `<w:r>${look && `<w:rPr>${look}</w:rPr>`}<w:t>${text}</w:t></w:r>`;
const paragraph = (runs: string, settings = '') =>
  `<w:p>${settings && `<w:pPr>${settings}</w:pPr>`}${runs}</w:p>`;
const BLANK = '<w:p/>';
const TAB = '<w:r><w:tab/></w:r>';
const cell = (text: string, settings = '') =>
  `<w:tc><w:tcPr>${settings}</w:tcPr>${text ? paragraph(run(text)) : BLANK}</w:tc>`;
const row = (...cells: string[]) => `<w:tr>${cells.join('')}</w:tr>`;
const box = (text: string) => `<w:r><w:pict><w:txbxContent>${text}</w:txbxContent></w:pict></w:r>`;
const table = (...rows: string[]) => `<w:tbl>${rows.join('')}</w:tbl>`;

const BOLD = '<w:b/>';
const SMALL = '<w:ind w:left="9"/>';
const CHAPTER = '<w:outlineLvl w:val="0"/>';
const SUBSECTION = '<w:outlineLvl w:val="1"/>';
const NEW_PAGE = '<w:p><w:r><w:br w:type="page"/></w:r></w:p>';
const SECTION = '<w:sectPr><w:cols/></w:sectPr>';
const half = (name: string) => `<w:${name} w:id="7"/>`;
const [BEGINS, COVERED] = ['<w:vMerge w:val="restart"/>', '<w:vMerge/>'];
const edge = (size: number) => `<w:tcBorders><w:bottom w:sz="${size}"/></w:tcBorders>`;

/** Without what a serialiser may spell in its own way. */
const plain = (xml: string) =>
  xml
    .replaceAll(' xml:space="preserve"', '')
    .replace(/<([\w:]+)([^<>]*)(?<!\/)><\/\1>/g, '<$1$2/>');

interface Change {
  body: string[];
  before: string;
  after: string;
  result: string[];
}

test.each<[string, Change]>([
  [
    'a typed number looks like the others, with the blank line above it',
    {
      body: [
        paragraph(run('一、范围', BOLD)),
        paragraph(run('正文')),
        BLANK,
        paragraph(run('二、期限', BOLD)),
      ],
      before: '二、期限',
      after: '二、期限\n三、费用',
      result: [
        paragraph(run('一、范围', BOLD)),
        paragraph(run('正文')),
        BLANK,
        paragraph(run('二、期限', BOLD)),
        BLANK,
        paragraph(run('三、费用', BOLD)),
      ],
    },
  ],
  [
    'a name before a colon keeps its look, and a comment is not copied',
    {
      body: [
        paragraph(`${run('地点：', BOLD)}${run('三楼')}<w:r><w:commentReference w:id="7"/></w:r>`),
      ],
      before: '地点：三楼',
      after: '地点：四楼\n时间：九点',
      result: [
        paragraph(`${run('地点：', BOLD)}${run('四楼')}<w:r><w:commentReference w:id="7"/></w:r>`),
        paragraph(run('时间：', BOLD) + run('九点')),
      ],
    },
  ],
  [
    'a line of an address comes above another, not above them all',
    {
      body: [paragraph(run('王先生</w:t><w:br/><w:t>东街一号'))],
      before: '东街一号',
      after: '三楼\n东街一号',
      result: [paragraph(run('王先生</w:t><w:br/><w:t>三楼</w:t><w:br/><w:t>东街一号'))],
    },
  ],
  [
    'lines of an address stay together when the text below them changes, too',
    {
      body: [paragraph(run('王先生 </w:t><w:br/><w:t>东街一号 ')), paragraph(run('您好'))],
      before: '王先生\n东街一号\n您好',
      after: '王先生\n西街一号\n早上好',
      result: [paragraph(run('王先生 </w:t><w:br/><w:t>西街一号 ')), paragraph(run('早上好'))],
    },
  ],
  [
    'a line of an address goes, though its line break has a type',
    {
      body: [paragraph(run('王先生</w:t><w:br w:type="textWrapping"/><w:t>东街一号'))],
      before: '王先生\n东街一号',
      after: '王先生',
      result: [paragraph(run('王先生</w:t><w:t>'))],
    },
  ],
  [
    'a new line above an address is no part of it',
    {
      body: [paragraph(run('您好')), paragraph(run('王先生</w:t><w:br/><w:t>东街一号'))],
      before: '您好\n王先生',
      after: '您好\n请转交。\n王先生',
      result: [
        paragraph(run('您好')),
        paragraph(run('请转交。')),
        paragraph(run('王先生</w:t><w:br/><w:t>东街一号')),
      ],
    },
  ],
  [
    'an address that changes stays one when the line above it goes',
    {
      body: [paragraph(run('您好')), paragraph(run('东街一号</w:t><w:br/><w:t>王先生'))],
      before: '您好\n东街一号',
      after: '东街二号',
      result: [paragraph(run('东街二号</w:t><w:br/><w:t>王先生'))],
    },
  ],
  [
    'a paragraph begins as far in as those beside it',
    {
      body: [paragraph(run('　　一切正常。')), paragraph(run('　　明天继续。'))],
      before: '一切正常。',
      after: '一切正常。\n下午休息。',
      result: ['一切正常。', '下午休息。', '明天继续。'].map((text) =>
        paragraph(run(`　　${text}`)),
      ),
    },
  ],
  [
    'a question looks like the others, not like the answer above it',
    {
      body: ['Who', 'How'].flatMap((word) => [
        paragraph(run(`Q: ${word}?`, BOLD)),
        paragraph(run(`A: ${word} knows.`)),
      ]),
      before: 'A: How knows.',
      after: 'A: How knows.\nQ: Why?\nA: Why knows.',
      result: ['Who', 'How', 'Why'].flatMap((word) => [
        paragraph(run(`Q: ${word}?`, BOLD)),
        paragraph(run(`A: ${word} knows.`)),
      ]),
    },
  ],
  [
    'a question looks like the only one so far',
    {
      body: [
        paragraph(run('FAQ')),
        paragraph(run('Q: Who?', BOLD)),
        paragraph(run('A: Ann knows.'), SMALL),
      ],
      before: 'A: Ann knows.',
      after: 'A: Ann knows.\nQ: Why is that?\nA: Nobody else was there.',
      result: [
        paragraph(run('FAQ')),
        paragraph(run('Q: Who?', BOLD)),
        paragraph(run('A: Ann knows.'), SMALL),
        paragraph(run('Q: Why is that?', BOLD)),
        paragraph(run('A: Nobody else was there.'), SMALL),
      ],
    },
  ],
  [
    'a second note looks like the first, far above',
    {
      body: [
        paragraph(run('Plan')),
        paragraph(run('Note:', BOLD) + run(' Keys are with Ann.')),
        ...['One.', 'Two.', 'Three.', 'Four.', 'Five.'].map((text) => paragraph(run(text))),
      ],
      before: 'Five.',
      after: 'Five.\nNote: Bring a coat with you.',
      result: [
        paragraph(run('Plan')),
        paragraph(run('Note:', BOLD) + run(' Keys are with Ann.')),
        ...['One.', 'Two.', 'Three.', 'Four.', 'Five.'].map((text) => paragraph(run(text))),
        paragraph(run('Note:', BOLD) + run(' Bring a coat with you.')),
      ],
    },
  ],
  [
    'a text below the table of a form does not look like its title',
    {
      body: [paragraph(run('Form', BOLD)), table(row(cell('Name')))],
      before: '| Name |',
      after: '| Name |\nPlease sign.',
      result: [
        paragraph(run('Form', BOLD)),
        table(row(cell('Name'))),
        paragraph(run('Please sign.')),
      ],
    },
  ],
  [
    'a telephone number below a letter does not look like the one in its head',
    {
      body: [
        ...['Dr. Blum', 'Phone: 555 0100', 'Mail: a@example.org'].map((text) =>
          paragraph(run(text), SMALL),
        ),
        ...['Dear Mr Brown,', 'we have got your letter.', 'Kind regards', 'Ann Blum'].map((text) =>
          paragraph(run(text)),
        ),
      ],
      before: 'Kind regards\nAnn Blum',
      after: 'Kind regards\nAnn Blum\nPhone: 555 0101',
      result: [
        ...['Dr. Blum', 'Phone: 555 0100', 'Mail: a@example.org'].map((text) =>
          paragraph(run(text), SMALL),
        ),
        ...['Dear Mr Brown,', 'we have got your letter.', 'Kind regards', 'Ann Blum'].map((text) =>
          paragraph(run(text)),
        ),
        paragraph(run('Phone: 555 0101')),
      ],
    },
  ],
  [
    'a tab stays where a blank was typed for it',
    {
      body: [paragraph(run('Soup') + TAB + run('4.50'))],
      before: 'Soup 4.50',
      after: 'Leek soup 4.80',
      result: [paragraph(run('Leek soup') + TAB + run('4.80'))],
    },
  ],
  [
    'a text comes between two tabs',
    {
      body: [paragraph(run('甲方：') + TAB + TAB + run('乙方：'))],
      before: '甲方：\t\t乙方：',
      after: '甲方：\t晨光\t乙方：',
      result: [
        paragraph(`${run('甲方：') + TAB}<w:r><w:t>晨光</w:t><w:tab/></w:r>${run('乙方：')}`),
      ],
    },
  ],
  [
    'a short beginning keeps its look before a plain sentence',
    {
      body: [paragraph(run('Safety. ', BOLD) + run('Wear a helmet on the site.'))],
      before: 'on the site.',
      after: 'on the site.\nTools. Bring a hammer of your own.',
      result: [
        paragraph(run('Safety. ', BOLD) + run('Wear a helmet on the site.')),
        paragraph(run('Tools. ', BOLD) + run('Bring a hammer of your own.')),
      ],
    },
  ],
  [
    'lines that are written anew keep their places, and their beginnings keep their looks',
    {
      body: [
        paragraph(run('Members', BOLD)),
        paragraph(run('New: ', BOLD) + run('eleven')),
        paragraph(run('Old: ', BOLD) + run('ninety')),
      ],
      before: 'Members\nNew: eleven\nOld: ninety',
      after: 'Youth\nBoys: 24 of them\nGirls: as many',
      result: [
        paragraph(run('Youth', BOLD)),
        paragraph(run('Boys: ', BOLD) + run('24 of them')),
        paragraph(run('Girls: ', BOLD) + run('as many')),
      ],
    },
  ],
  [
    'articles count on, and the sign behind their numbers has its own look',
    {
      body: [paragraph(run('Article 4', BOLD) + run(' – Fees'))],
      before: 'Article 4 – Fees',
      after: 'Article 4 – Members\nArticle 5 – Fees',
      result: [
        paragraph(run('Article 4', BOLD) + run(' – Members')),
        paragraph(run('Article 5', BOLD) + run(' – Fees')),
      ],
    },
  ],
  [
    'a line in a text box looks like those round it',
    {
      body: [paragraph(run('一') + box(paragraph(run('二', BOLD), SMALL)))],
      before: '二',
      after: '二\n三',
      result: [
        paragraph(
          run('一') + box(paragraph(run('二', BOLD), SMALL) + paragraph(run('三', BOLD), SMALL)),
        ),
      ],
    },
  ],
  [
    'a text box stays when the text beside it goes',
    {
      body: [paragraph(run('一') + box(paragraph(run('二')))), paragraph(run('三'))],
      before: '一\n',
      after: '',
      result: [paragraph(box(paragraph(run('二')))), paragraph(run('三'))],
    },
  ],
  [
    'a line of stars and a box to tick make no points of what stands elsewhere',
    {
      body: [paragraph(run('* * *'), SMALL), paragraph(run('☐ 一'), SMALL), paragraph(run('二'))],
      before: '二',
      after: '二\n- 三',
      result: [
        paragraph(run('* * *'), SMALL),
        paragraph(run('☐ 一'), SMALL),
        paragraph(run('二')),
        paragraph(run('• 三')),
      ],
    },
  ],
  [
    'a heading is a bold line with its number where there are no headings',
    {
      body: [paragraph(run('1. 甲')), paragraph(run('2. 乙'))],
      before: '2. 乙',
      after: '2. 乙\n\n## 3. 丙',
      result: [
        paragraph(run('1. 甲')),
        paragraph(run('2. 乙')),
        paragraph(run('3. 丙', '<w:b/><w:bCs/>')),
      ],
    },
  ],
  [
    'notes with a star of their own get no other',
    {
      body: [paragraph(run('* 含税'))],
      before: '含税',
      after: '含税\n*不退\n*不换',
      result: ['* 含税', '*不退', '*不换'].map((text) => paragraph(run(text))),
    },
  ],
  [
    'each box is ticked by itself',
    {
      body: [paragraph(run('☒ 一')), paragraph(run('☒ 二'))],
      before: '☒ 二',
      after: '☒ 二\n- 新\n☐ 三\n☒ 四',
      result: ['☒ 一', '☒ 二', '☐ 新', '☐ 三', '☒ 四'].map((text) => paragraph(run(text))),
    },
  ],
  [
    'words in an old line become bold',
    {
      body: [paragraph(run('每天三十分钟，不多。'))],
      before: '三十',
      after: '**四十**',
      result: [paragraph(run('每天') + run('四十', '<w:b/><w:bCs/>') + run('分钟，不多。'))],
    },
  ],
  [
    'words within a new text are bold',
    {
      body: [paragraph(run('每天三十分钟。'))],
      before: '每天三十分钟。',
      after: '每天**四十**分钟。\n周末**一小时**。',
      result: [
        paragraph(run('每天') + run('四十', '<w:b/><w:bCs/>') + run('分钟。')),
        paragraph(run('周末') + run('一小时', '<w:b/><w:bCs/>') + run('。')),
      ],
    },
  ],
  [
    'words in a Chinese text are bold, whatever stands before them',
    {
      body: [paragraph(run('下午开会。'))],
      before: '下午开会。',
      after: '感谢**各位家长**，下午开会，共**3 天**，关于**措施**请**每周一、三**来问。',
      result: [
        paragraph(
          run('感谢') +
            run('各位家长', '<w:b/><w:bCs/>') +
            run('，下午开会，共') +
            run('3 天', '<w:b/><w:bCs/>') +
            run('，关于') +
            run('措施', '<w:b/><w:bCs/>') +
            run('请') +
            run('每周一、三', '<w:b/><w:bCs/>') +
            run('来问。'),
        ),
      ],
    },
  ],
  [
    'stars in a document with masked names hide a name again',
    {
      body: [paragraph(run('客户王**已经付款。'))],
      before: '客户王**已经付款。',
      after: '客户万**和方**已经付款。',
      result: [paragraph(run('客户万**和方**已经付款。'))],
    },
  ],
  [
    'a text beside a merged label goes into the free cell',
    {
      body: [table(row(cell('名', '<w:gridSpan w:val="2"/>'), cell('')))],
      before: '| 名 |  |  |',
      after: '| 名 | 梨 |  |',
      result: [table(row(cell('名', '<w:gridSpan w:val="2"/>'), cell('梨')))],
    },
  ],
  [
    'a group looks like those round it',
    {
      body: ['汤', '面'].flatMap((name) => [
        paragraph(run(name, BOLD)),
        paragraph(run(`${name}一`)),
        paragraph(run('微辣'), SMALL),
      ]),
      before: '面',
      after: '饭\n饭一\n不辣\n面',
      result: ['汤', '饭', '面'].flatMap((name) => [
        paragraph(run(name, BOLD)),
        paragraph(run(`${name}一`)),
        paragraph(run(name === '饭' ? '不辣' : '微辣'), SMALL),
      ]),
    },
  ],
  [
    'a text before a chapter stays on the page above',
    {
      body: [paragraph(run('一')), NEW_PAGE, paragraph(run('甲'), CHAPTER)],
      before: '# 甲',
      after: '二\n# 甲',
      result: [paragraph(run('一')), paragraph(run('二')), NEW_PAGE, paragraph(run('甲'), CHAPTER)],
    },
  ],
  [
    'a subsection stays on the last page of its chapter',
    {
      body: [
        paragraph(run('甲'), CHAPTER),
        paragraph(run('一'), SUBSECTION),
        NEW_PAGE,
        paragraph(run('乙'), CHAPTER),
      ],
      before: '# 乙',
      after: '## 二\n# 乙',
      result: [
        paragraph(run('甲'), CHAPTER),
        paragraph(run('一'), SUBSECTION),
        paragraph(run('二'), SUBSECTION),
        NEW_PAGE,
        paragraph(run('乙'), CHAPTER),
      ],
    },
  ],
  [
    'each new chapter begins on a page, as the others do',
    {
      body: ['甲', '乙'].flatMap((name) => [NEW_PAGE, paragraph(run(name), CHAPTER)]),
      before: '# 乙',
      after: '# 乙\n# 丙',
      result: ['甲', '乙', '丙'].flatMap((name) => [NEW_PAGE, paragraph(run(name), CHAPTER)]),
    },
  ],
  [
    'a section ends with its new last paragraph',
    {
      body: [paragraph(run('一'), SECTION), paragraph(run('二'))],
      before: '一',
      after: '一\n又一',
      result: [
        paragraph(run('一'), ' ').replace('<w:pPr> </w:pPr>', '<w:pPr/>'),
        paragraph(run('又一'), SECTION),
        paragraph(run('二')),
      ],
    },
  ],
  [
    'a bookmark that goes on elsewhere stays',
    {
      body: [
        paragraph(half('bookmarkStart') + run('一')),
        paragraph(run('二') + half('bookmarkEnd')),
      ],
      before: '一\n',
      after: '',
      result: [half('bookmarkStart'), paragraph(run('二') + half('bookmarkEnd'))],
    },
  ],
  [
    'a merged group of rows grows',
    {
      body: [
        table(
          row(cell('类'), cell('名')),
          row(cell('果', BEGINS), cell('梨')),
          row(cell('', COVERED), cell('桃')),
        ),
      ],
      before: '|  | 桃 |',
      after: '|  | 桃 |\n|  | 杏 |',
      result: [
        table(
          row(cell('类'), cell('名')),
          row(cell('果', BEGINS), cell('梨')),
          row(cell('', COVERED), cell('桃')),
          row(cell('', COVERED), cell('杏')),
        ),
      ],
    },
  ],
  [
    'a new first row of a merged group takes its name',
    {
      body: [table(row(cell('果', BEGINS), cell('梨')), row(cell('', COVERED), cell('桃')))],
      before: '| 果 | 梨 |',
      after: '| 果 | 杏 |\n|  | 梨 |',
      result: [
        table(
          row(cell('果', BEGINS), cell('杏')),
          row(cell('', COVERED), cell('梨')),
          row(cell('', COVERED), cell('桃')),
        ),
      ],
    },
  ],
  [
    'a merged group keeps its name when its first row goes',
    {
      body: [table(row(cell('果', BEGINS), cell('梨')), row(cell('', COVERED), cell('桃')))],
      before: '| 果 | 梨 |\n|  | 桃 |',
      after: '| 果 | 桃 |',
      result: [table(row(cell('果', BEGINS), cell('桃')))],
    },
  ],
  [
    'the line under a table stays under its last row',
    {
      body: [table(row(cell('名', edge(8))), row(cell('梨', edge(0))), row(cell('桃', edge(12))))],
      before: '| 桃 |',
      after: '| 桃 |\n| 杏 |',
      result: [
        table(
          row(cell('名', edge(8))),
          row(cell('梨', edge(0))),
          row(cell('桃', edge(0))),
          row(cell('杏', edge(12))),
        ),
      ],
    },
  ],
  [
    'it stays when that row goes',
    {
      body: [
        table(
          row(cell('名', edge(8))),
          row(cell('梨', edge(0))),
          row(cell('桃', edge(0))),
          row(cell('杏', edge(12))),
        ),
      ],
      before: '| 杏 |',
      after: '',
      result: [
        table(row(cell('名', edge(8))), row(cell('梨', edge(0))), row(cell('桃', edge(12)))),
      ],
    },
  ],
  [
    'a short line that was typed apart, above others, is bold like those of other groups',
    {
      body: ['水泵', '道路'].flatMap((name) => [
        paragraph(run(name, BOLD)),
        paragraph(run(`${name}已经修好。`)),
      ]),
      before: '道路已经修好。',
      after: '道路已经修好。\n\n大门\n大门已经修好。',
      result: ['水泵', '道路', '大门'].flatMap((name) => [
        paragraph(run(name, BOLD)),
        paragraph(run(`${name}已经修好。`)),
      ]),
    },
  ],
])('%s', async (_, { body, before, after, result }) => {
  const changed = await replace(await wordFile(body.join('')), 'docx', before, after);
  const [, text = ''] = /<w:body>(.*)<\/w:body>/s.exec(await partText(changed, BODY))!;
  expect(plain(text)).toBe(plain(result.join('')));
});

test.each([
  ['测试', '测试\n| a | b |', 'A new table cannot be made here.'],
  ['测试', '测试\n新[批注1]', '[批注1] stands for a note'],
  ['张三 | 32 |\n| 合计', '张三 | 32 |\n新\n| 合计', 'Between two rows only a row'],
  ['| 张三 | 32 |', '| 张三 | 32 |\n| 李四 |', 'has 2 cells, not 1'],
  ['32 |', '33 |', 'occurs 2 times'],
])('%j does not become %j', async (before, after, reason) => {
  await expect(replace(report, 'docx', before, after)).rejects.toThrow(reason);
});

/** Ordinary texts with signs that mean something elsewhere. */
const literal = [
  '110101********8888',
  '张**、李**、王**',
  '2**3 = 8 und 3**2 = 9',
  '约~~50元',
  '*注：含税',
  '-三度',
  '5. Platz',
  '7 Zwerge',
  '1. Mai',
  '张**和李**签字',
  '黄**已缴费，周**未缴费',
  '原告张**诉被告李**借款纠纷',
  '张**同学、欧**同学获奖',
  'pw=a**b**c!',
  '`<br>`',
  'A. Miller',
  'Use <br> here',
  '# of units',
];

test.each(literal)('%s is typed as it stands', async (text) => {
  const places = [
    ['测试', `测试\n${text}`],
    ['2. 支付', `2. 支付\n3. ${text}`],
    ['• 乙', `• ${text}`],
    ['| 张三 | 32 |', `| ${text} | 32 |`],
    ['# 计划', `# ${text}`],
  ] as const;
  for (const [before, after] of places) {
    const changed = await partText(await replace(report, 'docx', before, after), BODY);
    expect(changed.replaceAll('&lt;', '<').replaceAll('&gt;', '>')).toContain(`>${text}</w:t>`);
  }
});

const numbering = (pattern: string, way = 'decimal') => ({
  'word/numbering.xml': (text: string) =>
    `${/<w:numbering[^>]*>/.exec(text)![0]}<w:abstractNum w:abstractNumId="0"><w:lvl w:ilvl="0"><w:start w:val="1"/><w:numFmt w:val="${way}"/><w:lvlText w:val="${pattern}"/></w:lvl></w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num></w:numbering>`,
});
const NUMBERED = '<w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr>';

test('numbers that the document puts into cells are shown there, and not typed once more', async () => {
  const number = `<w:tc>${paragraph('', NUMBERED)}</w:tc>`;
  const rows = ['甲', '乙'].map((name) => row(number, cell(name)));
  const file = await wordFile(table(...rows), numbering('%1'));
  const changed = await replace(file, 'docx', '| 2 | 乙 |', '| 2 | 乙 |\n| 3 | 丙 |');
  expect(await officeLines(changed, 'docx')).toEqual(['| 1 | 甲 |', '| 2 | 乙 |', '| 3 | 丙 |']);
});

test.each([
  ['TOP %1:', 'decimal', 'TOP 1:', 'TOP 2:', 'TOP 3:'],
  ['Article %1 :', 'upperRoman', 'Article I :', 'Article II :', 'Article III :'],
  ['Exhibit %1', 'upperLetter', 'Exhibit A', 'Exhibit B', 'Exhibit C'],
  ['Artículo %1.º', 'decimal', 'Artículo 1.º', 'Artículo 2.º', 'Artículo 3.º'],
  ['第%1步', 'chineseCounting', '第一步', '第二步', '第三步'],
  ['Step %1', 'decimalZero', 'Step 01', 'Step 02', 'Step 03'],
])('%j counts by itself, and is not typed once more', async (pattern, way, one, two, three) => {
  const body = ['Start', 'End'].map((text) => paragraph(run(text), NUMBERED)).join('');
  const file = await wordFile(body, numbering(pattern, way));
  const changes = [
    [`${one} Start\n${two} End`, `${one} Begin\n${two} Finish`],
    ['Start\nEnd', 'Begin\nFinish'],
    ['End', `End\n${three} Rest`],
  ] as const;
  const read = ([before, after]: (typeof changes)[number]) =>
    replace(file, 'docx', before, after).then((changed) => officeLines(changed, 'docx'));
  expect(await Promise.all(changes.map(read))).toEqual([
    [`${one} Begin`, `${two} Finish`],
    [`${one} Begin`, `${two} Finish`],
    [`${one} Start`, `${two} End`, `${three} Rest`],
  ]);
});

test('a number that the document counts cannot be changed, and the answer says so', async () => {
  const body = paragraph(run('Mai'), NUMBERED);
  const file = await openEditablePackage(await wordFile(body, numbering('%1.')));
  const change = (after: string) => replaceTexts(file, 'docx', [{ before: '1. Mai', after }]);
  expect(await change('4. Mai')).toContain('nothing is new');
  expect(await change('1. Juni')).toBe('1 place');
});

const DEEPER = NUMBERED.replace('ilvl w:val="0"', 'ilvl w:val="1"');
const twoLevels = (pattern: string, deeper: string, way: string) => ({
  'word/numbering.xml': (text: string) =>
    numbering(pattern)
      ['word/numbering.xml'](text)
      .replace(
        '</w:abstractNum>',
        `<w:lvl w:ilvl="1"><w:start w:val="1"/><w:numFmt w:val="${way}"/><w:lvlText w:val="${deeper}"/></w:lvl>$&`,
      ),
});

test('a sub-point that is rewritten with the item above it stays in its list', async () => {
  const body = paragraph(run('Flur'), NUMBERED) + paragraph(run('Rad'), DEEPER);
  const file = await wordFile(body, twoLevels('Regel %1:', '%2)', 'lowerLetter'));
  const changed = await replace(file, 'docx', 'Regel 1: Flur\n  a) Rad', 'Regel 1: Hof\n  a) Auto');
  expect(plain(await partText(changed, BODY))).toContain(
    paragraph(run('Hof'), NUMBERED) + paragraph(run('Auto'), DEEPER),
  );
});

test('an item goes on in the list whose numbers are written like its own', async () => {
  const body = paragraph(run('Flur'), NUMBERED) + paragraph(run('Rad'), DEEPER);
  const file = await wordFile(body, twoLevels('%1', '%2.', 'decimal'));
  const changed = await replace(file, 'docx', 'Rad', 'Rad\n2. Auto');
  expect(plain(await partText(changed, BODY))).toContain(paragraph(run('Auto'), DEEPER));
});

test('a single point in a text box belongs to the list of the document', async () => {
  const body = paragraph(run('Flur'), NUMBERED) + paragraph(box(paragraph(run('Hof'))));
  const file = await wordFile(body, numbering('•', 'bullet'));
  const changed = await replace(file, 'docx', 'Hof', 'Hof\n- Rad');
  expect(plain(await partText(changed, BODY))).toContain(paragraph(run('Rad'), NUMBERED));
});

test('an item that is rewritten with its new number does not get it twice', async () => {
  const body = ['Ziele', 'Dauer'].map((text) => paragraph(run(text), NUMBERED)).join('');
  const file = await openEditablePackage(await wordFile(body, numbering('§ %1')));
  await replaceTexts(file, 'docx', [
    { before: '§ 1 Ziele', after: '§ 1 Name\n§ 2 Ziele' },
    { before: '§ 2 Dauer', after: '§ 3 Laufzeit' },
  ]);
  const changed = await file.zip.generateAsync({ type: 'uint8array' });
  expect(await officeLines(changed, 'docx')).toEqual(['§ 1 Name', '§ 2 Ziele', '§ 3 Laufzeit']);
});

test.each([
  ['§ 2 gilt nicht.', '§ 2 gilt nicht.'],
  ['§ 2 offene Fragen', 'offene Fragen'],
])('%j holds %j: a sentence about an item is none', async (line, text) => {
  const file = await wordFile(paragraph(run('Ziele'), NUMBERED), numbering('§ %1'));
  const changed = await replace(file, 'docx', '§ 1 Ziele', `§ 1 Ziele\n${line}`);
  expect(await partText(changed, BODY)).toContain(`>${text}<`);
});

test.each([
  ['§ %1', 'decimal', '§ 1 Miete', '§ 1 Kaution', '§ 551 BGB gilt.'],
  ['§ %1', 'decimal', 'Miete', 'Kaution', '§ 551 BGB gilt.'],
  ['第%1条', 'chineseCounting', '第一条 Miete', '第一条 租金', '第八条约定的租期届满后另议。'],
])('%j: below a clause that is written anew, a line may name another', async (...scene) => {
  const [pattern, way, old, clause, line] = scene;
  const file = await wordFile(paragraph(run('Miete'), NUMBERED), numbering(pattern, way));
  const changed = await replace(file, 'docx', old, `${clause}\n${line}`);
  expect(await officeLines(changed, 'docx')).toEqual([expect.stringContaining(clause), line]);
});

test('a list of hundreds goes on below an item that is typed without its number', async () => {
  const items = [...Array<string>(199).fill('Miete'), 'Kaution', 'Ende'];
  const body = items.map((text) => paragraph(run(text), NUMBERED)).join('');
  const file = await wordFile(body, numbering('§ %1'));
  const changed = await replace(file, 'docx', 'Kaution', 'Kaution\n§ 201 Garten');
  expect((await officeLines(changed, 'docx')).slice(200)).toEqual(['§ 201 Garten', '§ 202 Ende']);
});

test('items from one on are a list of their own, also in the place of a text', async () => {
  const body = paragraph(run('Öffnen'), NUMBERED) + paragraph(run('Ende'));
  const file = await wordFile(body, numbering('Schritt %1:'));
  const changed = await replace(file, 'docx', 'Ende', 'Schritt 1: Füllen\nSchritt 2: Warten');
  expect(await partText(changed, BODY)).toContain('>Füllen<');
  expect(await officeLines(changed, 'docx')).toEqual([
    'Schritt 1: Öffnen',
    'Schritt 1: Füllen',
    'Schritt 2: Warten',
  ]);
});

test('an item has the number that it had when it was read, though others have gone since', async () => {
  const file = await openEditablePackage(report);
  await replaceTexts(file, 'docx', [
    { before: '1. 登录页\n', after: '' },
    { before: '2. 支付', after: '2. 支付和退款' },
  ]);
  const changed = await file.zip.generateAsync({ type: 'uint8array' });
  expect(await officeLines(changed, 'docx')).toContain('1. 支付和退款');
});

test('the first chapter below a title is a heading', async () => {
  const styles = ['Title', 'heading 1', 'Heading 1 Char']
    .map((name, at) => `<w:style w:styleId="s${at}"><w:name w:val="${name}"/></w:style>`)
    .join('');
  const change = (text: string) =>
    text.replace(/(<w:styles[^>]*>).*/s, (_, start) => `${start}${styles}</w:styles>`);
  const body = paragraph(run('周报'), '<w:pStyle w:val="s0"/>') + paragraph(run('测试'));
  const file = await wordFile(body, { 'word/styles.xml': change });
  const changed = await replace(file, 'docx', '测试', '测试\n\n## 计划');
  expect(plain(await partText(changed, BODY))).toContain(
    paragraph(run('计划'), '<w:pStyle w:val="s1"/>'),
  );
});

test('an item is moved in by hand where its list has no deeper level', async () => {
  const level =
    '<w:lvl w:ilvl="0"><w:numFmt w:val="bullet"/><w:lvlText w:val="•"/><w:pPr><w:ind w:left="360" w:hanging="360"/></w:pPr></w:lvl>';
  const numbering = (text: string) =>
    `${/<w:numbering[^>]*>/.exec(text)![0]}<w:abstractNum w:abstractNumId="0">${level}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num></w:numbering>`;
  const list = '<w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr>';
  const file = await wordFile(paragraph(run('一'), list), { 'word/numbering.xml': numbering });
  const changed = await replace(file, 'docx', '• 一', '• 一\n  • 二');
  expect(plain(await partText(changed, BODY))).toContain(
    paragraph(run('一'), list) +
      paragraph(run('二'), `${list}<w:ind w:left="720" w:hanging="360"/>`),
  );
});

test('a document that notes down its changes is left to Word', async () => {
  const noting = (text: string) => text.replace('</w:settings>', '<w:trackRevisions/>$&');
  const file = await wordFile(paragraph(run('一')), { 'word/settings.xml': noting });
  await expect(replace(file, 'docx', '一', '一\n二')).rejects.toThrow('开启修订');
});

test('all places of a text are changed, also on one line', async () => {
  const file = await openEditablePackage(await wordFile(paragraph(run('甲；乙；丙'))));
  const editor = await LineEditor.open(file, 'docx');
  expect(editor.replace({ before: '；', after: '\n', replace_all: true })).toBe(2);
  editor.write();
  const changed = await file.zip.generateAsync({ type: 'uint8array' });
  expect(await officeLines(changed, 'docx')).toEqual(['甲', '乙', '丙']);
});

const point = { title: '南区', bullets: ['收入', '新店'] };
const talk = await makePresentation({ title: '汇报', slides: [point] }, new Map());

test.each([
  ['[Slide 2]\n# 南区', '[Slide 2]\n# 南区\n- 总览', ['+• 总览']],
  ['• 新店', '• 新店\n  • 北京', ['+  • 北京']],
  ['• 收入\n• 新店', '• 成本', ['-• 收入', '-• 新店', '+• 成本']],
  ['收入\n新店', '成本\n  人工', ['-• 收入', '-• 新店', '+• 成本', '+  • 人工']],
])('on a slide, %j becomes %j', async (before, after, change) => {
  expect(await findChange(talk.bytes, 'pptx', before, after)).toEqual(change);
});

test('a slide can be copied as it is', async () => {
  const file = await openEditablePackage(talk.bytes);
  const same = { before: '• 收入', after: '• 收入' };
  expect(await replaceTexts(file, 'pptx', [same], 2)).toContain('1 place');
});

test('points whose bullets come from the layout keep their depth', async () => {
  const slide = 'ppt/slides/slide2.xml';
  const file = await openEditablePackage(talk.bytes);
  const text = await partText(talk.bytes, slide);
  file.zip.file(slide, text.replace(/<a:bu(?:Font|Char|SzPct|Clr)\b[^>]*>/g, ''));
  const bare = await file.zip.generateAsync({ type: 'uint8array' });
  const after = '新店\n  - 北京\n  - 上海';
  expect(await findChange(bare, 'pptx', '新店', after)).toEqual(['+  北京', '+  上海']);
});
