/*
 * Pins which portrait a role and member id lead to, and the background size and position that cut
 * it out of its sheet.
 */
import { expect, test } from 'vitest';
import { expertTeams } from './expertTeams.ts';
import { portraitBackground, portraitCell } from './portraitCells.ts';

// Cell 12 of the five-column employee sheet is column 2, row 2. With zoom 1.04, x is (2 * 1.04 +
// 0.02) / (5.2 - 1) = 50%, and y is 2.1 / 3.16 = 66.46%.
test.each([
  ['director', 'marketing-director', 'employee 0', '520% 416%', '0.48% 0.63%'],
  ['director', 'sales-director', 'employee 12', '520% 416%', '50% 66.46%'],
  ['director', undefined, 'employee 0', '520% 416%', '0.48% 0.63%'],
  ['quality', 'service-quality', 'employee 17', '520% 416%', '50% 99.37%'],
  ['director', 'film-director', 'film 0', '428% 321%', '1.07% 1.58%'],
  ['editor', 'film-editor', 'film 11', '428% 321%', '98.93% 98.42%'],
])('the portrait of %s %s', (role, id, place, size, position) => {
  const { sheet, cell } = portraitCell(role, id);
  const background = portraitBackground({ sheet, cell });
  // Rounds the numbers inside the text to two decimals, so floating-point tails cannot fail a row.
  const rounded = (text: string) =>
    text.replace(/[\d.]+/g, (number) => String(Math.round(Number(number) * 100) / 100));
  expect([
    `${sheet} ${cell}`,
    rounded(background.backgroundSize),
    rounded(background.backgroundPosition),
  ]).toEqual([place, size, position]);
});

test('no two members of the teams share a face', () => {
  const members = expertTeams.flatMap((team) => team.members);
  // As text, since a Set tells equal objects apart by identity.
  const faces = members.map(({ id, role }) => JSON.stringify(portraitCell(role, id)));
  expect(new Set(faces).size).toBe(members.length);
});
