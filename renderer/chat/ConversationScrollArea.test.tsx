import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { renderScreen } from '../../tests/screen.tsx';
import { ConversationScrollArea } from './ConversationScrollArea.tsx';
import { Disclosure } from './Disclosure.tsx';

test('what folds out at the end of a conversation leaves its line in view', async () => {
  await renderScreen(
    <div style={{ height: 400, display: 'flex' }}>
      <ConversationScrollArea className="flex-1">
        <div style={{ height: 1000 }} />
        <Disclosure summary="Steps">
          <div style={{ height: 900 }} />
        </Disclosure>
        <div style={{ height: 250 }} />
        <Disclosure summary="Output">
          <div style={{ height: 900 }} />
        </Disclosure>
      </ConversationScrollArea>
    </div>,
  );
  const topOf = (name: string) =>
    Math.round(page.getByRole('button', { name }).element().getBoundingClientRect().top);
  const before = topOf('Steps');
  await page.getByRole('button', { name: 'Steps' }).click();
  await expect.poll(() => topOf('Output')).toBeGreaterThan(900);
  expect(topOf('Steps')).toBe(before);
  await page.getByRole('button', { name: 'Steps' }).click();
  await expect.poll(() => topOf('Output')).toBeLessThan(400);

  // The lowest line makes room for what comes out below it.
  await page.getByRole('button', { name: 'Output' }).click();
  await expect.poll(() => topOf('Output')).toBe(200);
});
