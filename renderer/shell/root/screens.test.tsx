import '../../../tests/screen.tsx';
import { expect, test } from 'vitest';
import { viewRoutes } from '../../agent/views.ts';
import { navigationItems } from '../navigation/navigation.ts';
import { routes } from './screens.tsx';

/** Their ways in are no rows of the sidebar: a chat, the account's menu, a button of another screen. */
const reachedElsewhere = [
  '/pair',
  '/matrix',
  '/configure-providers',
  '/settings',
  '/extensions',
  '/permission',
  '/phone/:conversationId',
  '/recipes',
];

test('every entry leads to a screen, and every screen has an entry', () => {
  const entries = navigationItems.map(({ path }) => path);
  const screens = Object.keys(routes);
  const unknown = [...entries, ...Object.values(viewRoutes)].filter((path) => !(path in routes));
  expect(unknown).toEqual([]);
  expect(screens.filter((path) => !entries.includes(path))).toEqual(reachedElsewhere);
});
