import { expect, test } from 'vitest';
import type { EditField } from '../../../../shared/office/edit/editPage.ts';
import { findLeftOut } from './leftOutOfSums.ts';

const fields: EditField[] = [
  { id: 's#A1', value: '编号', isText: true },
  { id: 's#A2', value: '001', isText: true },
  { id: 's#A3', value: '002', isText: true },
  { id: 's#B1', value: '金额', isText: true },
  { id: 's#B2', value: '320' },
  { id: 's#B3', value: '1,280', isText: true },
  { id: 's#B4', value: '=SUM(B2:B3)', locked: true },
  { id: 's#C1', value: '2025', isText: true },
  { id: 's#C2', value: '2025-12-01', marks: '-' },
  { id: 's#C3', value: '2025-12-02', marks: '-' },
  { id: 's#D2', value: '09:00', marks: ':' },
  { id: 's#D4', value: '', marks: '-' },
  { id: 's#E1', value: '320', marks: '¥￥' },
  { id: 's#E2', value: '280', marks: '¥￥' },
  { id: 's#F2', value: '280', marks: '¥￥' },
];

test.each([
  ['A2', '001', false],
  ['B1', '金额', false],
  ['B2', '1,280', false],
  ['B2', '280元', true],
  ['B2', '待定', false],
  ['B3', '1,280', true],
  ['B4', '=SUM(B2:B3)', false],
  ['A3', '=B2*2', true],
  ['C1', '2025', false],
  ['C1', '2026年', false],
  ['C3', '2026.12.30', false],
  ['C3', '12/30/2026', true],
  ['C3', '待定', false],
  ['D2', '9点', true],
  ['C4', '2026-12-30', false],
  ['C4', '12月30日', true],
  ['C4', 'Dec 30', true],
  ['C4', '共2笔', false],
  ['D4', '2026-12-30', false],
  ['D4', '12月30日', true],
  ['D4', '共2笔', false],
  // Two cells hand on what they share.
  ['E3', '¥15', false],
  ['F3', '¥15', true],
  // Only the cell right above hands its format on.
  ['C6', '2026-12-30', true],
])('%s with %s is taken for more than the text that it is: %s', (cell, text, expected) => {
  const isLeftOut = findLeftOut({ name: '', fields, prefix: 's#' });
  const field = fields.find(({ id }) => id === `s#${cell}`) ?? { id: `s#${cell}`, value: '' };
  expect(isLeftOut(field, new Map([[field.id, text]]))).toBe(expected);
});

test('a date below a typed date is one too, and below a typed text none', () => {
  const isLeftOut = findLeftOut({ name: '', fields, prefix: 's#' });
  const typed = (above: string) =>
    isLeftOut(
      { id: 's#C5', value: '' },
      new Map([
        ['s#C4', above],
        ['s#C5', '2026-12-31'],
      ]),
    );
  expect([typed('2026.12.30'), typed('待定')]).toEqual([false, true]);
});
