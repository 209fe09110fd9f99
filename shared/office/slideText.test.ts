/*
 * Checks the text extraction for PPTX files, from the numbering of slides to the messages for
 * refused files. Most cases build a minimal package from XML strings with JSZip and pass its bytes
 * to extractPptxText, so that each holds just the parts it needs. The chart case starts from a
 * generated presentation and adds a diagram to it by hand.
 */
import JSZip from 'jszip';
import { expect, test } from 'vitest';
import { makePresentation } from './make/slides/makePresentation.ts';
import { extractPptxText } from './slideText.ts';

/** A presentation of slides that each say their text; `targets` are where their references lead. */
async function extract(
  slides: string[],
  targets = slides.map((_, index) => `slides/s${index}.xml`),
  more: Record<string, string> = {},
) {
  const zip = new JSZip();
  // The slide list and the relationships are both made from the targets and meet in the rId with
  // the same index.
  const ids = targets.map((_, index) => `<p:sldId id="${256 + index}" r:id="rId${index}"/>`);
  const references = targets.map(
    (target, index) => `<Relationship Id="rId${index}" Target="${target}"/>`,
  );
  zip.file('ppt/presentation.xml', `<p:p xmlns:p="urn:p" xmlns:r="urn:r">${ids.join('')}</p:p>`);
  zip.file('ppt/_rels/presentation.xml.rels', `<R>${references.join('')}</R>`);
  // Parts are written for the slides, not for the targets, so a test can refer to a slide that
  // does not exist or to one slide many times.
  for (const [index, slide] of slides.entries()) zip.file(`ppt/slides/s${index}.xml`, slide);
  for (const [path, text] of Object.entries(more)) zip.file(path, text);
  return extractPptxText(await zip.generateAsync({ type: 'uint8array' }));
}

/**
 * The second argument goes into the root tag as attributes, such as the one that hides the slide.
 */
const slide = (paragraphs: string[], more = '') =>
  `<p:sld xmlns:p="urn:p" xmlns:a="urn:a"${more}>${paragraphs
    .map((text) => `<a:p><a:r><a:t>${text}</a:t></a:r></a:p>`)
    .join('')}</p:sld>`;

test('the shown slides under their numbers', async () => {
  const slides = [
    slide(['标题', '', '副标题']),
    slide(['']),
    slide(['隐藏'], ' show="0"'),
    slide(['结论']),
  ];
  // The empty second slide and the hidden third one are left out but still use up their numbers,
  // so the last is page 4. The empty paragraph on the first slide gives no line.
  const text = '第 1 页\n标题\n副标题\n\n第 4 页\n结论';
  expect(await extract(slides)).toBe(text);
});

test('points have their bullets and numbers, which count on within one text', async () => {
  const numbered = (type: string, more = '') => `<a:buAutoNum type="${type}"${more}/>`;
  const point = ([text, bullet, level]: readonly [string, string, number?]) =>
    `<a:p><a:pPr lvl="${level ?? 0}">${bullet}</a:pPr><a:r><a:t>${text}</a:t></a:r></a:p>`;
  // The empty numbered paragraph does not count, so 装修 gets 2, and 设计 is back at a) because its
  // parent is new. The huge level of 说明 is read as 0; having no number there, it ends the list,
  // and 开业 begins again at 1.
  const first = [
    ['选址', numbered('arabicPeriod')],
    ['看房', numbered('alphaLcParenR'), 1],
    ['签约', numbered('alphaLcParenR'), 1],
    ['', numbered('arabicPeriod')],
    ['装修', numbered('arabicPeriod')],
    ['设计', numbered('alphaLcParenR'), 1],
    ['说明', '<a:buNone/>', 4_294_967_296],
    ['开业', numbered('arabicPeriod')],
    ['宣传', '<a:buFont typeface="Wingdings"/><a:buChar char="&#xA7;"/>'],
  ] as const;
  // A text of its own, so its count begins at startAt and not after the first text.
  const second = [['试营业', numbered('ea1ChsPlain', ' startAt="3"')]] as const;
  const texts = [first, second].map(
    (points) => `<p:txBody>${points.map(point).join('')}</p:txBody>`,
  );
  // Labels are worked out only inside a txBody, so the points are wrapped in one and put before
  // the closing tag, which $& puts back.
  const content = slide([]).replace('</p:sld>', `${texts.join('')}$&`);
  expect((await extract([content])).split('\n')).toEqual([
    '第 1 页',
    '1. 选址',
    'a) 看房',
    'b) 签约',
    '2. 装修',
    'a) 设计',
    '说明',
    '1. 开业',
    '▪ 宣传',
    '三 试营业',
  ]);
});

test('what a speaker is to say, and comments, follow their slide, whose number is no text', async () => {
  const shape = (type: string, text: string) =>
    `<p:sp><p:ph type="${type}"/><a:p><a:r><a:t>${text}</a:t></a:r></a:p></p:sp>`;
  // The slide number 7 stands on the slide itself and must be missing from the result, as must the
  // 1 on the notes page.
  const content = slide(['结论']).replace('</p:sld>', `${shape('sldNum', '7')}$&`);
  const text = await extract([content], undefined, {
    'ppt/slides/_rels/s0.xml.rels':
      '<R><Relationship Id="a" Target="../notesSlides/n1.xml"/><Relationship Id="b" Target="../comments/c1.xml"/></R>',
    'ppt/notesSlides/n1.xml': `<p:notes xmlns:p="urn:p" xmlns:a="urn:a">${shape('body', '先问好')}${shape('sldNum', '1')}</p:notes>`,
    'ppt/comments/c1.xml':
      '<p:cmLst xmlns:p="urn:p"><p:cm><p:text>改标题</p:text></p:cm></p:cmLst>',
  });
  expect(text).toBe('第 1 页\n结论\n备注：先问好\n批注：改标题');
});

test('charts are read with their figures, and diagrams', async () => {
  const chart = {
    type: 'bar' as const,
    categories: ['一季度', '二季度'],
    series: [
      { name: '营收', values: [42.6, 58.3] },
      { name: '成本', values: [30, 36] },
    ],
  };
  const { bytes } = await makePresentation(
    { title: '年报', slides: [{ title: '年度营收', chart }] },
    new Map(),
  );
  const zip = await JSZip.loadAsync(bytes);
  const links = 'ppt/slides/_rels/slide2.xml.rels';
  const relationships = await zip.file(links)!.async('string');
  const link = '<Relationship Id="d" Target="../diagrams/data1.xml"/>';
  // The new relationship goes in beside those already there, so the link to the chart stays.
  zip.file(links, relationships.replace('</Relationships>', `${link}$&`));
  const step = (text: string) => `<d:pt><d:t><a:p><a:r><a:t>${text}</a:t></a:r></a:p></d:t></d:pt>`;
  const steps = `<d:dataModel xmlns:d="urn:d" xmlns:a="urn:a">${step('选址')}${step('装修')}</d:dataModel>`;
  zip.file('ppt/diagrams/data1.xml', steps);
  const text = await extractPptxText(await zip.generateAsync({ type: 'uint8array' }));
  // Series names head the columns and categories the rows, with tabs between the cells. The first
  // cell is empty, hence the tab right after the tag.
  expect(text).toContain(
    '图表：\t营收\t成本\n一季度\t42.6\t30\n二季度\t58.3\t36\n图示：选址\n装修',
  );
});

// The first target does not fit the path of a slide, the second fits but has no part behind it,
// and the third is one slide listed 151 times, one more than allowed.
test.each([
  [['../secret.xml'], '幻灯片引用无效。'],
  [['/ppt/slides/gone.xml'], '缺少幻灯片内容。'],
  [Array.from({ length: 151 }, () => 'slides/s0.xml'), '演示文稿超过 150 页，请拆分后发送。'],
])('slides at %s are refused', async (targets, message) => {
  await expect(extract([slide(['x'])], targets)).rejects.toThrow(message);
});
