import { expect, test } from 'vitest';
import { parseXml } from '../xmlParts.ts';
import { readStoredSheet } from './storedSheet.ts';

const readRows = (rows: string) => readStoredSheet(parseXml(`<sheet>${rows}</sheet>`, ''), []);

test('an array formula holds the results of its whole range', () => {
  const { formulas } = readRows(
    '<row><c r="A1"><f t="array" ref="A1:B2">X</f><v>1</v></c><c r="B1"><v>2</v></c><c r="C1"/></row>' +
      '<row><c r="A2"><v>3</v></c></row>',
  );
  expect(formulas[0]?.elements.map((cell) => cell.getAttribute('r'))).toEqual(['A1', 'B1', 'A2']);
});

test('a sheet of array formulas, as newer programs write them, is read at once', () => {
  const rows = Array.from({ length: 20_000 }, (_, index) => {
    const cell = `A${index + 1}`;
    return `<c r="${cell}"><f t="array" ref="${cell}">1+1</f><v>2</v></c>`;
  });
  expect(readRows(rows.join('')).formulas).toHaveLength(rows.length);
});
