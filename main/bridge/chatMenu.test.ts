/*
 * Checks how menu entries are filtered and grouped, without opening a menu.
 */
import { expect, test } from 'vitest';
import { arrangeChatMenu } from './chatMenu.ts';

test('a chat menu has each known entry once, in groups', () => {
  expect(arrangeChatMenu(['copy', 'copy', 'format-disk', 'save', 'reveal', 'copyLink'])).toEqual([
    'copy',
    'separator',
    'save',
    'reveal',
    'separator',
    'copyLink',
  ]);
  // A group start in first place gets no separator above it.
  expect(arrangeChatMenu(['saveImage'])).toEqual(['saveImage']);
});
