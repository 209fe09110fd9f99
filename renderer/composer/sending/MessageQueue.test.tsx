/*
 * Drives the waiting list in a rendered screen against a real `SendQueue`, whose host merely
 * records what is submitted. Each test first reports the host busy so that added messages stay
 * queued, edits them through the screen, and then reports the host free while an edit is open.
 * What was submitted by then, and after Save or Cancel, is the result.
 */
import { renderScreen } from '../../../tests/screen.tsx';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { MessageQueue } from './MessageQueue.tsx';
import { accountState } from '../../account/panel/accountState.ts';
import { keptQueue, SendQueue } from './sendQueue.ts';

test('the queue cannot be folded over an edit, which goes as it was saved', async () => {
  const sent: string[] = [];
  const host = {
    isBlocked: false,
    // `push` answers the new length, so this records the text and reports it as taken in one
    // expression.
    submit: ({ msg }: { msg: string }) => sent.push(msg) > 0,
    stop: () => undefined,
  };
  const queue = new SendQueue();
  queue.update({ ...host, isBusy: true });
  queue.add({ body: 'old', content: 'old', images: [] }, '');
  const screen = await renderScreen(<MessageQueue queue={queue} leaving={(act) => act} />);
  await screen.getByRole('button', { name: '编辑排队消息' }).click();
  await screen.getByRole('textbox').fill('new');
  // From here the open edit alone holds the message back; without it the free host would be handed
  // 'old'.
  queue.update({ ...host, isBusy: false });
  await expect.element(screen.getByRole('button', { name: /collapse/i })).toBeDisabled();
  expect(sent).toEqual([]);
  await screen.getByRole('button', { name: 'Save' }).click();
  expect(sent).toEqual(['new']);
});

test('a change that was not saved comes back with its message, and sends nothing when it is dropped', async () => {
  const signIn = (username: string) =>
    accountState.set({ ...accountState.get(), profile: { username, balance: 0 } });
  signIn('lin');
  const submit = vi.fn(() => true);
  const queue = keptQueue('changed');
  const host = { isBlocked: false, submit, stop: () => undefined };
  queue.update({ ...host, isBusy: true });
  queue.add({ body: 'old', content: 'old', images: [] }, '');
  const screen = await renderScreen(<MessageQueue queue={queue} leaving={(act) => act} />);
  await screen.getByRole('button', { name: '编辑排队消息' }).click();
  await screen.getByRole('textbox').fill('half a new one');
  // Another account takes the queue's edit off the screen, and signing in as 'lin' again must
  // bring back the text typed so far, not 'old'.
  signIn('wang');
  await expect.element(screen.getByRole('textbox')).not.toBeInTheDocument();
  signIn('lin');
  await expect.element(screen.getByRole('textbox')).toHaveValue('half a new one');
  queue.update({ ...host, isBusy: false });
  await screen.getByRole('button', { name: 'Cancel' }).click();
  await expect.element(screen.getByText('old')).toBeVisible();
  expect([queue.edits.get(), submit.mock.calls]).toEqual([[], []]);
});

test('a change that is left for another message opens again with what was typed at its end', async () => {
  const sent: string[] = [];
  const submit = ({ msg }: { msg: string }) => sent.push(msg) > 0;
  const host = { isBlocked: false, submit, stop: () => undefined };
  const queue = new SendQueue();
  queue.update({ ...host, isBusy: true });
  for (const content of ['one', 'two']) queue.add({ body: content, content, images: [] }, '');
  const screen = await renderScreen(<MessageQueue queue={queue} leaving={(act) => act} />);
  await screen.getByRole('button', { name: '编辑排队消息' }).click();
  // Typed with no click into the field, so this also relies on the field taking the focus with the
  // caret behind 'one'.
  await userEvent.keyboard(', changed');
  await screen.getByText('two').click();
  await userEvent.keyboard(', too');
  queue.update({ ...host, isBusy: false });
  // This saves 'two, too', yet nothing goes: 'one' is ahead of it and still has an unsaved change,
  // which opens again.
  await screen.getByRole('button', { name: 'Save' }).click();
  expect(sent).toEqual([]);
  await expect.element(screen.getByRole('textbox')).toHaveValue('one, changed');
  await screen.getByRole('button', { name: 'Save' }).click();
  // One save lets one message go; the second stays in the queue with its saved text.
  expect([sent, queue.state.get().messages[0]?.content]).toEqual([['one, changed'], 'two, too']);
});
