import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { renderScreen } from '../../../tests/screen.tsx';
import type { JsonObject } from '../../agent/message.ts';
import { ElicitationRequestCard } from './ElicitationRequestCard.tsx';

afterEach(() => void vi.useRealTimers());

async function ask(schema: JsonObject, isAwaited = true) {
  const answers: unknown[] = [];
  const data = {
    actionType: 'elicitation',
    id: 'q',
    message: '',
    requested_schema: schema,
  } as const;
  await renderScreen(
    <ElicitationRequestCard
      actionRequiredContent={{ type: 'actionRequired', data }}
      isCancelledMessage={false}
      isClicked={false}
      onSubmit={async (_id, content) => {
        answers.push(content);
        return isAwaited;
      }}
    />,
  );
  return answers;
}

const shows = (text: string) => expect.element(page.getByText(text)).toBeVisible();

test('a single choice is answered by its number', async () => {
  const answers = await ask({ properties: { size: { enum: [10, 20] } } });
  await userEvent.keyboard('{Tab}2');
  await shows('Information submitted');
  expect(answers).toEqual([{ size: 20 }]);
});

test('a form tells what breaks its schema, and leaves out what was left open', async () => {
  const answers = await ask({
    properties: {
      name: { type: 'string' },
      count: { type: 'integer', minimum: 1 },
      weight: { type: 'number' },
      size: { enum: ['S', 'L'] },
      note: { type: 'string', minLength: 3 },
    },
    required: ['name'],
  });
  await page.getByLabelText('count').fill('0');
  await shows('Minimum value is 1');
  await userEvent.keyboard('{Enter}');
  await shows('This field is required');
  await page.getByLabelText('name').fill('Lin');
  await page.getByLabelText('count').fill('2');
  await page.getByLabelText('weight').clear();
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => answers).toEqual([{ name: 'Lin', count: 2 }]);
});

test('an answer that nobody waits for is not called submitted, and the question runs out', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] });
  await ask({}, false);
  await page.getByRole('button', { name: 'Accept' }).click();
  await shows('This request is no longer active.');
  vi.advanceTimersByTime(300_000);
  await shows('This request has expired.');
});
