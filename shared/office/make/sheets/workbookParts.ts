import { columnLetters, findCellPlace } from '../../cells/cellRefs.ts';
import { CellError, type Value } from '../../formulas/formulaValues.ts';
import { AUTHOR } from '../design.ts';
import { reviseParts, type Revision } from '../reviseParts.ts';

export interface SheetFacts {
  readonly name: string;
  readonly headingRow: number;
  readonly isWide: boolean;
  /** The results of formulas, by the reference of their cell. */
  readonly results: ReadonlyMap<string, NonNullable<Value>>;
}

const PROPERTIES = 'docProps/core.xml';
const PACKAGE = 'http://schemas.openxmlformats.org/package/2006';
const A4 = 9;

const propertiesPart = {
  [PROPERTIES]:
    `<?xml version="1.0" encoding="UTF-8"?><cp:coreProperties xmlns:cp="${PACKAGE}/metadata/core-properties" ` +
    `xmlns:dc="http://purl.org/dc/elements/1.1/"><dc:creator>${AUTHOR}</dc:creator></cp:coreProperties>`,
};

const escapeXml = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;');
const before = (end: string, added: string) => (xml: string) => xml.replace(end, () => added + end);

/** On paper a sheet is one page wide. */
function reviseSheet(xml: string, { isWide, results }: SheetFacts): string {
  const setup = `<pageSetup paperSize="${A4}" fitToHeight="0" orientation="${isWide ? 'landscape' : 'portrait'}"/>`;
  return before(
    '</worksheet>',
    setup,
  )(xml)
    .replace('activePane="bottomRight"', 'activePane="bottomLeft"')
    .replace(/<worksheet[^>]*>/, '$&<sheetPr><pageSetUpPr fitToPage="1"/></sheetPr>')
    .replace(/(<c r="(\w+)"[^>]*)(><f>[^<]*<\/f>)/g, (cell, start, reference: string, formula) => {
      const result = results.get(reference);
      return result === undefined ? cell : start + storedResult(result, formula);
    });
}

function storedResult(result: NonNullable<Value>, formula: string): string {
  const store = (type: string, value: string) => `${type}${formula}<v>${escapeXml(value)}</v>`;
  if (result instanceof CellError) return store(' t="e"', result.code);
  if (typeof result === 'boolean') return store(' t="b"', result ? '1' : '0');
  return store(typeof result === 'string' ? ' t="str"' : '', String(result));
}

/** Each printed page repeats the headings, and whoever can work out formulas does so anew. */
function reviseWorkbook(xml: string, sheets: readonly SheetFacts[]): string {
  const titles = sheets.map(({ name, headingRow }, index) => {
    const quoted = escapeXml(name.replaceAll("'", "''"));
    return `<definedName name="_xlnm.Print_Titles" localSheetId="${index}">'${quoted}'!$${headingRow}:$${headingRow}</definedName>`;
  });
  const added = `<definedNames>${titles.join('')}</definedNames><calcPr fullCalcOnLoad="1"/>`;
  return before('</workbook>', added)(xml.replace(/<(?:definedNames|calcPr)\s*\/>/g, ''));
}

/** Tells the package of its properties, for which the generator has no option. */
const propertiesRevisions: readonly Revision[] = [
  [
    /^\[Content_Types]\.xml$/,
    before(
      '</Types>',
      `<Override PartName="/${PROPERTIES}" ContentType="application/vnd.openxmlformats-package.core-properties+xml"/>`,
    ),
  ],
  [
    /^_rels\/\.rels$/,
    before(
      '</Relationships>',
      `<Relationship Id="properties" Type="${PACKAGE}/relationships/metadata/core-properties" Target="${PROPERTIES}"/>`,
    ),
  ],
];

const FONT_PARTS = ['b', 'i', 'strike', 'u', 'sz', 'color', 'name', 'family', 'scheme'];

/** The generator puts the parts of a font in another order than the standard does. */
function reviseFont(font: string): string {
  const parts = font.match(/<\w+[^>]*\/>/g) ?? [];
  const placeOf = (part: string) => FONT_PARTS.indexOf(/\w+/.exec(part)![0]);
  return `<font>${parts.sort((one, other) => placeOf(one) - placeOf(other)).join('')}</font>`;
}

const stylesRevision: Revision = [
  /^xl\/styles\.xml$/,
  (xml) => xml.replace(/<font>.*?<\/font>/gs, reviseFont),
];

/** Without the extent of its cells, some programs find none on a sheet. */
const extentRevision: Revision = [
  /^xl\/worksheets\/sheet\d+\.xml$/,
  (xml) => {
    const places = Array.from(
      xml.matchAll(/<c r="(\w+)"/g),
      ([, reference = '']) => findCellPlace(reference) ?? [1, 1],
    );
    const [rows, columns] = places.reduce(
      ([bottom, right], [row, column]) => [Math.max(bottom, row), Math.max(right, column)],
      [1, 1],
    );
    const extent = `<dimension ref="A1:${columnLetters(columns)}${rows}"/>`;
    return xml.replace(/<worksheet[^>]*>(?:<sheetPr>.*?<\/sheetPr>)?/s, `$&${extent}`);
  },
];

/** The finished workbook, which names its author. */
export function finishWorkbook(
  file: ArrayBuffer,
  revisions: readonly Revision[] = [],
): Promise<Uint8Array> {
  return reviseParts(
    file,
    [...revisions, extentRevision, stylesRevision, ...propertiesRevisions],
    propertiesPart,
  );
}

export function workbookRevisions(sheets: readonly SheetFacts[]): Revision[] {
  return [
    ...sheets.map((sheet, index): Revision => [
      new RegExp(`^xl/worksheets/sheet${index + 1}\\.xml$`),
      (xml) => reviseSheet(xml, sheet),
    ]),
    [/^xl\/workbook\.xml$/, (xml) => reviseWorkbook(xml, sheets)],
  ];
}
