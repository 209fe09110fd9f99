import { expect, test } from 'vitest';
import { openAutovisualiser } from './autovisualiser.ts';

test.each([
  ['bar', [1], '"s" has 1 values for 2 labels'],
  ['line', [null, null], 'at least one number'],
  ['pie', [3, -1], 'no negative value'],
  ['pie', [0, null], 'a sum above 0'],
])('a %s chart of %j is refused before anybody is asked', async (type, values, reason) => {
  const input = { type, title: 't', labels: ['a', 'b'], series: [{ name: 's', values }] };
  const inspected = openAutovisualiser().inspect?.('autovisualiser__show_chart', input, '');
  await expect(inspected).rejects.toThrow(reason);
});
