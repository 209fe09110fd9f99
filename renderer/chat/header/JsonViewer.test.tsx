/*
 * Checks in a browser that levels past the opening depth are missing until they are clicked, and
 * that a long text is handed over with its path.
 */
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { renderScreen } from '../../../tests/screen.tsx';
import { JsonViewer } from './JsonViewer.tsx';

test('deep levels are drawn when they are opened, and a long text opens with its path', async () => {
  // One character over the preview limit of 180.
  const value = 'x'.repeat(181);
  const open = vi.fn();
  await renderScreen(<JsonViewer value={{ a: [{ 'b-c': { value } }] }} onOpenText={open} />);
  const text = page.getByRole('button', { name: 'x ... x' });
  expect(text.query()).toBeNull();
  await page.getByRole('button', { name: '1 key' }).click();
  await text.click();
  expect(open.mock.calls).toEqual([[{ path: 'root.a[0]["b-c"].value', value }]]);
});
