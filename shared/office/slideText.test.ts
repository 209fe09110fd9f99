import JSZip from 'jszip';
import { expect, test } from 'vitest';
import { extractPptxText } from './slideText.ts';

/** A presentation of slides that each say their text; `targets` are where their references lead. */
async function extract(
  slides: string[],
  targets = slides.map((_, index) => `slides/s${index}.xml`),
  more: Record<string, string> = {},
) {
  const zip = new JSZip();
  const ids = targets.map((_, index) => `<p:sldId id="${256 + index}" r:id="rId${index}"/>`);
  const references = targets.map(
    (target, index) => `<Relationship Id="rId${index}" Target="${target}"/>`,
  );
  zip.file('ppt/presentation.xml', `<p:p xmlns:p="urn:p" xmlns:r="urn:r">${ids.join('')}</p:p>`);
  zip.file('ppt/_rels/presentation.xml.rels', `<R>${references.join('')}</R>`);
  for (const [index, slide] of slides.entries()) zip.file(`ppt/slides/s${index}.xml`, slide);
  for (const [path, text] of Object.entries(more)) zip.file(path, text);
  return extractPptxText(await zip.generateAsync({ type: 'uint8array' }));
}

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
  const text = '第 1 页\n标题\n副标题\n\n第 4 页\n结论';
  expect(await extract(slides)).toBe(text);
});

test('what a speaker is to say, and comments, follow their slide', async () => {
  const shape = (type: string, text: string) =>
    `<p:sp><p:ph type="${type}"/><a:p><a:r><a:t>${text}</a:t></a:r></a:p></p:sp>`;
  const text = await extract([slide(['结论'])], undefined, {
    'ppt/slides/_rels/s0.xml.rels':
      '<R><Relationship Id="a" Target="../notesSlides/n1.xml"/><Relationship Id="b" Target="../comments/c1.xml"/></R>',
    'ppt/notesSlides/n1.xml': `<p:notes xmlns:p="urn:p" xmlns:a="urn:a">${shape('body', '先问好')}${shape('sldNum', '1')}</p:notes>`,
    'ppt/comments/c1.xml':
      '<p:cmLst xmlns:p="urn:p"><p:cm><p:text>改标题</p:text></p:cm></p:cmLst>',
  });
  expect(text).toBe('第 1 页\n结论\n备注：先问好\n批注：改标题');
});

test.each([
  [['../secret.xml'], '幻灯片引用无效。'],
  [['/ppt/slides/gone.xml'], '缺少幻灯片内容。'],
  [Array.from({ length: 151 }, () => 'slides/s0.xml'), '演示文稿超过 150 页，请拆分后发送。'],
])('slides at %s are refused', async (targets, message) => {
  await expect(extract([slide(['x'])], targets)).rejects.toThrow(message);
});
