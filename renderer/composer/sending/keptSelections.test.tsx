import { expect, test } from 'vitest';
import { accountState } from '../../account/panel/accountState.ts';
import { keptSelections } from './keptSelections.ts';
import { keptQueue } from './sendQueue.ts';

const signIn = (username: string | null) =>
  accountState.set({ ...accountState.get(), profile: username ? { username, balance: 0 } : null });

test('what was chosen and written for one account waits until that account is back', async () => {
  const selections = keptSelections('s1');
  const queue = keptQueue('s1');
  const left = () => [selections.get().length, queue.state.get().messages.length];
  signIn('lin');
  selections.set([{ id: 'a', title: 'A', instruction: 'A' }]);
  queue.add({ body: 'b', content: 'b', images: [] }, '');
  signIn(null);
  signIn('lin');
  expect(left()).toEqual([1, 1]);
  signIn('wang');
  expect(left()).toEqual([0, 0]);
  queue.add({ body: 'c', content: 'c', images: [] }, '');
  signIn('lin');
  await expect.poll(left).toEqual([1, 1]);
  expect(queue.state.get()).toMatchObject({ isPaused: true, messages: [{ content: 'b' }] });
});
