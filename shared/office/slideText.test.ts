import JSZip from 'jszip';
import { expect, test } from 'vitest';
import { extractPptxText } from './slideText.ts';

/** A presentation of slides that each say their text; `targets` are where their references lead. */
async function extract(
  slides: string[],
  targets = slides.map((_, index) => `slides/s${index}.xml`),
) {
  const zip = new JSZip();
  const ids = targets.map((_, index) => `<p:sldId id="${256 + index}" r:id="rId${index}"/>`);
  const references = targets.map(
    (target, index) => `<Relationship Id="rId${index}" Target="${target}"/>`,
  );
  zip.file('ppt/presentation.xml', `<p:p xmlns:p="urn:p" xmlns:r="urn:r">${ids.join('')}</p:p>`);
  zip.file('ppt/_rels/presentation.xml.rels', `<R>${references.join('')}</R>`);
  for (const [index, slide] of slides.entries()) zip.file(`ppt/slides/s${index}.xml`, slide);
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

test.each([
  [['../secret.xml'], '幻灯片引用无效。'],
  [['/ppt/slides/gone.xml'], '缺少幻灯片内容。'],
  [Array.from({ length: 151 }, () => 'slides/s0.xml'), '演示文稿超过 150 页，请拆分后发送。'],
])('slides at %s are refused', async (targets, message) => {
  await expect(extract([slide(['x'])], targets)).rejects.toThrow(message);
});
