/*
 * Checks that `useSpeaker` finds a stored name during the first render, and only under a title
 * with the session ending.
 */
import { expect, test } from 'vitest';
import { renderScreen } from '../../../tests/screen.tsx';
import { accountState } from '../../account/panel/accountState.ts';
import { useSpeaker } from './useSpeaker.ts';

test('the first drawing of a stored chat knows which employee speaks', async () => {
  localStorage.setItem('orvane:employee-workbench:v1:lin.localSessions', '[["a","film-editor"]]');
  accountState.set({ ...accountState.get(), profile: { username: 'lin', balance: 0 } });
  // Holds the result of each render, so a name that came a render late would leave an extra
  // `undefined`.
  const seen: unknown[] = [];
  function Chat({ title }: { title: string }) {
    seen.push(useSpeaker('a', title));
    return null;
  }
  await renderScreen(<Chat title="周报" />);
  await renderScreen(<Chat title="剪辑师 · 本机会话" />);
  expect(seen).toEqual([undefined, '剪辑师']);
});
