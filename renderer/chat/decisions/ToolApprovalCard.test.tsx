import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { renderScreen } from '../../../tests/screen.tsx';
import { useAcpChatSessionSnapshot } from '../../agent/conversation/chatSessionStore.ts';
import { handlePermissionRequest } from '../../agent/decisions/permissions.ts';
import { ToolApprovalCard } from './ToolApprovalCard.tsx';

function Card() {
  const messages = useAcpChatSessionSnapshot('s1')?.messages ?? [];
  return <ToolApprovalCard messages={messages} sessionId="s1" />;
}

const ask = (toolCallId: string) =>
  handlePermissionRequest({
    sessionId: 's1',
    options: [
      { optionId: 'yes', name: 'Allow', kind: 'allow_once' },
      { optionId: 'no', name: 'Deny', kind: 'reject_once' },
    ],
    toolCall: { toolCallId, title: toolCallId, rawInput: { command: toolCallId } },
  });

test('later questions take the keyboard only from somebody who answers by it', async () => {
  const answers: unknown[] = [];
  const askNext = (command: string) => {
    void ask(command).then(({ outcome }) => answers.push([command, outcome]));
    return expect.element(page.getByRole('button', { name: `当前命令：${command}` })).toBeVisible();
  };
  const yes = { outcome: 'selected', optionId: 'yes' };
  await renderScreen(<Card />);

  await askNext('first');
  await page.getByRole('button', { name: '允许执行' }).click();
  await expect.poll(() => answers).toEqual([['first', yes]]);
  // A message that begins with a number is not to allow anything.
  await askNext('second');
  await userEvent.keyboard('1');
  await expect.element(page.getByRole('region')).toBeVisible();

  page.getByRole('button', { name: '允许执行' }).element().focus();
  await userEvent.keyboard('1');
  await expect.poll(() => answers.length).toBe(2);
  await askNext('third');
  await userEvent.keyboard('1');
  await expect.poll(() => answers.at(-1)).toEqual(['third', yes]);
});
