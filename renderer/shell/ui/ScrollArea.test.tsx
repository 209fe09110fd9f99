/*
 * Checks when `ScrollArea` follows growing content, using a 400 px view on a text of 2,000 px that
 * grows by 500 px at a time.
 */
import { createRef } from 'react';
import { expect, test, vi } from 'vitest';
import { renderScreen } from '../../../tests/screen.tsx';
import { ScrollArea, type ScrollAreaHandle } from './ScrollArea.tsx';

test('growing text is followed until the user scrolls away, and again when he comes back', async () => {
  const area = createRef<ScrollAreaHandle>();
  const onScrollChange = vi.fn<(following: boolean) => void>();
  await renderScreen(
    <div style={{ height: 400 }}>
      <ScrollArea ref={area} autoScroll onScrollChange={onScrollChange} style={{ height: '100%' }}>
        <div data-testid="text" style={{ height: 2000 }} />
      </ScrollArea>
    </div>,
  );
  const view = area.current!.viewportRef.current!;
  const text = view.querySelector<HTMLElement>('[data-testid]')!;
  const fromEnd = () => view.scrollHeight - view.clientHeight - view.scrollTop;
  const grow = () => (text.style.height = `${text.offsetHeight + 500}px`);
  await expect.poll(fromEnd).toBe(0);

  // 150 px from the end still counts as following, so the growth is scrolled to.
  view.scrollTop -= 150;
  grow();
  await expect.poll(fromEnd).toBe(0);

  // 250 px is far enough to stop following.
  view.scrollTop -= 250;
  await expect.poll(() => onScrollChange.mock.calls).toEqual([[false]]);
  grow();
  // Nothing should happen here, so there is nothing to poll for; the wait gives a wrong scroll
  // time to show.
  await new Promise((resolve) => setTimeout(resolve, 200));
  // 250 px scrolled away plus 500 px grown.
  expect(fromEnd()).toBe(750);

  // 750 - 600 leaves 150 px, near enough to follow again.
  view.scrollTop += 600;
  await expect.poll(() => onScrollChange.mock.calls).toEqual([[false], [true]]);
  await expect.poll(fromEnd).toBe(0);
});
