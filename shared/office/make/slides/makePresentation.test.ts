import JSZip from 'jszip';
import { expect, test } from 'vitest';
import { findMisplaced } from '../../../../tests/officeFiles.ts';
import { loadOfficeDocument } from '../../edit/officeDocument.ts';
import { openOfficePackage } from '../../preview/officePreview.ts';
import { childElements, parseXml, xmlElements } from '../../xmlParts.ts';
import { makePresentation } from './makePresentation.ts';
import type { ChartContent, SlideContent } from './slideContent.ts';

const make = async (...slides: SlideContent[]) =>
  (await makePresentation({ title: 'R&D <回顾>', slides }, new Map())).bytes;
const pagesOf = async (slide: SlideContent) =>
  (await openOfficePackage(await make(slide), 'pptx')).pages.slice(1);
/** The generator goes on counting the charts of earlier presentations. */
async function firstChartOf(bytes: Uint8Array): Promise<string> {
  const [part] = (await JSZip.loadAsync(bytes)).file(/^ppt\/charts\/chart\d+\.xml$/);
  return part!.async('string');
}
const chart: ChartContent = {
  type: 'bar',
  categories: ['a & b', 'c'],
  series: [{ name: '<收入>', values: [0, 2] }],
};

test('points that do not fit go on under the same title, and none is lost', async () => {
  const bullets = Array.from({ length: 14 }, (_, index) => `${index} ${'要点'.repeat(30)}`);
  const blocks = (await pagesOf({ title: '进展', bullets })).flatMap((page) => page.blocks);
  const texts = (kind: string) =>
    blocks.flatMap((block) => (block.kind === kind && 'text' in block ? block.text : []));
  expect(texts('heading')).toEqual(['进展', '进展（续）', '进展（续）']);
  expect(texts('paragraph')).toEqual(bullets);
});

test('the preview and the editor show the levels of points', async () => {
  const slide = { title: '进展', bullets: ['选址', '  看房'] };
  const points = [{ label: '•' }, { label: '–', depth: 1 }];
  const [page] = await pagesOf(slide);
  expect(page!.blocks.slice(1)).toMatchObject(points);
  const { pages } = await loadOfficeDocument(await make(slide), 'pptx');
  expect(pages[1]!.fields.slice(1)).toMatchObject(points);
});

test.each([
  [
    ['1. a', '  b', '2. c'],
    ['1. a', '– b', '2. c'],
  ],
  [
    ['4. a', '5. b'],
    ['4. a', '5. b'],
  ],
  [
    ['a：', '1、b', '2、c', 'd：', '1、e', '2、f'],
    ['• a：', '1. b', '2. c', '• d：', '1. e', '2. f'],
  ],
  [
    ['1. Mai', 'Pfingsten', '3. Oktober'],
    ['• 1. Mai', '• Pfingsten', '• 3. Oktober'],
  ],
  [
    ['12. Mai', '13. Mai', '2. Juni'],
    ['• 12. Mai', '• 13. Mai', '• 2. Juni'],
  ],
  [
    ['3. a', '2. b', '1. c'],
    ['• 3. a', '• 2. b', '• 1. c'],
  ],
  [
    ['1.a', '2. 40% b', '3）c', 'd'],
    ['1. a', '2. 40% b', '3. c', '• d'],
  ],
  [
    ['1、2号楼', '2、3号楼'],
    ['• 1、2号楼', '• 2、3号楼'],
  ],
])('the points %j are counted by themselves where they count', async (bullets, points) => {
  const [page] = await pagesOf({ title: 'a', bullets });
  const seen = page!.blocks
    .slice(1)
    .map((block) => 'label' in block && `${block.label} ${block.text}`);
  expect(seen).toEqual(points);
});

test('few points and rows are spread, as long as two more find room below them', async () => {
  const lengthsOf = async (count: number) => {
    const items = Array.from({ length: count }, (_, index) => `a${index}`);
    const zip = await JSZip.loadAsync(
      await make(
        { title: 'b', bullets: items },
        { title: 'c', table: items.map((item) => [item]) },
      ),
    );
    const read = async (slide: number, length: RegExp) =>
      Number(length.exec(await zip.file(`ppt/slides/slide${slide}.xml`)!.async('string'))![1]);
    const [gap, row] = [await read(2, /spcPts val="(\d+)"/), await read(3, /<a:tr h="(\d+)"/)];
    return [gap / 100, Math.round(row / 12_700)];
  };
  expect(await Promise.all([2, 4, 8].map(lengthsOf))).toEqual([
    [48, 55],
    [26, 55],
    [15, 40],
  ]);
});

test('a long table goes on with its headings', async () => {
  const rows = Array.from({ length: 20 }, (_, index) => [`门店 ${index}`, `${index}`]);
  const pages = await pagesOf({ title: '明细', table: [['门店', '收入'], ...rows] });
  const tables = pages.flatMap(({ blocks }) =>
    blocks.flatMap((block) => (block.kind === 'table' ? [block.rows] : [])),
  );
  expect(tables).toEqual(
    [rows.slice(0, 10), rows.slice(10)].map((some) => [['门店', '收入'], ...some]),
  );
});

test('the package has none of the flaws for which PowerPoint offers a repair', async () => {
  const zip = await JSZip.loadAsync(
    await make(
      {
        title: 'a',
        bullets: ['b **c** d', '  e'],
        table: [['f **g**\nh', '']],
        notes: '<备注> & 说明',
      },
      { title: 'R&D "i"', chart },
    ),
  );
  const flaws: string[] = [];
  for (const part of zip.file(/\.(?:xml|rels)$/)) {
    const xml = parseXml(await part.async('string'), `${part.name} is not XML`);
    const ids = xmlElements(xml, 'cNvPr').map((shape) => shape.getAttribute('id'));
    if (new Set(ids).size < ids.length) flaws.push(`${part.name}: one number for two shapes`);
    if (xmlElements(xml, 'p').some((paragraph) => childElements(paragraph, 'pPr').length > 1)) {
      flaws.push(`${part.name}: repeated settings`);
    }
    const listed = xmlElements(xml, 'Override').map((entry) => entry.getAttribute('PartName')!);
    flaws.push(...listed.filter((path) => !zip.file(path.slice(1))));
  }
  expect(flaws).toEqual([]);
});

test('what the format orders stands in that order', async () => {
  const lines = { ...chart, type: 'line' } as const;
  const bytes = await make({ title: 'a', chart: lines, notes: 'b' }, { title: 'c', chart });
  const misplaced = await findMisplaced(bytes, {
    presentation: ['sldMasterIdLst', 'notesMasterIdLst', 'sldIdLst', 'sldSz'],
    lineChart: ['grouping', 'varyColors', 'ser', 'dLbls', 'marker', 'axId'],
    ser: ['tx', 'spPr', 'marker', 'dLbls', 'cat', 'val', 'smooth'],
  });
  expect(misplaced).toEqual([]);
  const xml = await firstChartOf(bytes);
  expect(xml).toContain('<c:grouping');
  expect(xml).not.toContain('invertIfNegative');
});

test.each([
  [[0.0007, 0.00065], '#,##0.00000'],
  [[1e-7, 1], '#,##0.0000000'],
  [[12.5, 100 / 3], '#,##0.000'],
  [[1_200, 0], '#,##0'],
])('the labels of %j keep their digits', async (values, format) => {
  const bytes = await make({ title: 'a', chart: { ...chart, series: [{ name: 'b', values }] } });
  const xml = parseXml(await firstChartOf(bytes), 'not XML');
  const [labels] = xmlElements(xml, 'dLbls');
  expect(xmlElements(labels!, 'numFmt')[0]!.getAttribute('formatCode')).toBe(format);
});

test.each<[Partial<SlideContent>, string]>([
  [{ chart, table: [['a']] }, 'more than one of'],
  [{ chart: { ...chart, categories: ['a'] } }, '2 values for 1 categories'],
  [{ chart: { ...chart, type: 'pie', series: [{ name: 'a', values: [1, -1] }] } }, 'none negative'],
  [{ bullets: ['a', '长'.repeat(2_000)] }, 'Bullet 2 is longer than a slide'],
  [{ bullets: ['a'], title: '长'.repeat(200) }, 'title is too long'],
])('a slide that cannot be drawn is named with the reason (%#)', async (slide, reason) => {
  await expect(make({ title: 'a' }, { title: 'b', ...slide })).rejects.toThrow(
    new RegExp(`^slides\\[1].*${reason}`),
  );
});
