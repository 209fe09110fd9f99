/*
 * Renders a question and an answer together, then checks the line break within the question and
 * the rounding of the points below the answer.
 */
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { renderScreen } from '../../../tests/screen.tsx';
import { PhoneMessage } from './PhoneMessage.tsx';

test('messages keep their lines, and answers count their points as the chats here do', async () => {
  const { container } = await renderScreen(
    <>
      <PhoneMessage message={{ seq: 1, role: 'user', content: '第一行\n第二行', runId: 'a' }} />
      <PhoneMessage
        message={{ seq: 2, role: 'assistant', content: '好', runId: 'a', points: 0.1 + 0.2 }}
      />
    </>,
  );
  const [question] = container.querySelectorAll('p');
  expect(question?.innerText).toBe('第一行\n第二行');
  // In floating point 0.1 + 0.2 is 0.30000000000000004, so an unrounded sum would fail here.
  await expect.element(page.getByText('已消耗 0.30 积分')).toBeVisible();
});
