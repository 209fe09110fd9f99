import { renderScreen } from '../../../tests/screen.tsx';
import { expect, test } from 'vitest';
import { MessageQueue } from './MessageQueue.tsx';
import { SendQueue } from './sendQueue.ts';

test('the queue cannot be folded over an edit, which goes as it was saved', async () => {
  const sent: string[] = [];
  const host = {
    isBlocked: false,
    submit: ({ msg }: { msg: string }) => sent.push(msg) > 0,
    stop: () => undefined,
  };
  const queue = new SendQueue();
  queue.update({ ...host, isBusy: true });
  queue.add({ body: 'old', content: 'old', images: [] }, '');
  const screen = await renderScreen(<MessageQueue queue={queue} leaving={(act) => act} />);
  await screen.getByRole('button', { name: '编辑排队消息' }).click();
  await screen.getByRole('textbox').fill('new');
  queue.update({ ...host, isBusy: false });
  await expect.element(screen.getByRole('button', { name: /collapse/i })).toBeDisabled();
  expect(sent).toEqual([]);
  await screen.getByRole('button', { name: 'Save' }).click();
  expect(sent).toEqual(['new']);
});
