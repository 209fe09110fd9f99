import { expect, test } from 'vitest';
import type { EditField } from '../../../../shared/office/edit/editPage.ts';
import { findNumberColumns, isLeftOutOfSums } from './leftOutOfSums.ts';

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
];

test.each([
  ['s#A2', '001', false],
  ['s#B1', '金额', false],
  ['s#B2', '1,280', false],
  ['s#B2', '280元', true],
  ['s#B2', '待定', false],
  ['s#B3', '1,280', true],
  ['s#B4', '=SUM(B2:B3)', false],
  ['s#A3', '=B2*2', true],
  ['s#C1', '2025', false],
])('%s with %s looks like a number and is none: %s', (id, text, expected) => {
  const columns = findNumberColumns({ name: '', fields, prefix: 's#' });
  const field = fields.find((one) => one.id === id)!;
  expect(isLeftOutOfSums(field, text, columns.has(id.charAt(2)))).toBe(expected);
});
