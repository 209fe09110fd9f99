/*
 * Measures the scroll area in a real browser, in a view 400 px high. One test folds lines out and
 * in near the end and watches where they come to stand; the other scrolls up by hand, lets the
 * content grow and checks whether the view has followed.
 */
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { renderScreen } from '../../tests/screen.tsx';
import { ConversationScrollArea } from './ConversationScrollArea.tsx';
import { Disclosure } from '../shell/ui/Disclosure.tsx';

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
  // The 900 px that came out have pushed the lower line away, but the clicked one has not moved.
  expect(topOf('Steps')).toBe(before);
  await page.getByRole('button', { name: 'Steps' }).click();
  await expect.poll(() => topOf('Output')).toBeLessThan(400);

  // The lowest line makes room for what comes out below it.
  await page.getByRole('button', { name: 'Output' }).click();
  // Here the clicked line does move, up to half the height of the view.
  await expect.poll(() => topOf('Output')).toBe(200);
});

// Growth is 500 px in both rows. From 150 px the view returns to the end; from 250 px it keeps its
// place, now 250 + 500 = 750 px away.
test.each([
  [150, 0],
  [250, 750],
])('scrolled up by %i px, a conversation that grows ends %i px below', async (up, below) => {
  const { container } = await renderScreen(
    <div style={{ height: 400, display: 'flex' }}>
      <ConversationScrollArea className="flex-1">
        {Array.from({ length: 50 }, (_, line) => (
          <p key={line} style={{ height: 40 }} />
        ))}
        <footer />
      </ConversationScrollArea>
    </div>,
  );
  const view = container.querySelector('.ov-conversation')!;
  // The timeout lets the work of that frame finish before the promise resolves.
  const frame = () => new Promise((done) => requestAnimationFrame(() => setTimeout(done)));
  // Zero is the end of the conversation, and scrolling up counts negative.
  view.scrollTop = -up;
  // Until the user has stopped scrolling nothing is followed.
  await frame();
  await new Promise((settled) => setTimeout(settled, 100));
  await frame();
  container.querySelector('footer')!.style.height = '500px';
  await expect.poll(() => Math.abs(Math.round(view.scrollTop))).toBe(below);
});
