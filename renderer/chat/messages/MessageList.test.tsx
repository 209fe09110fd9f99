import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { assistant, step, user } from '../../../tests/messages.ts';
import { notify, renderScreen } from '../../../tests/screen.tsx';
import type { Message } from '../../agent/message.ts';
import { SearchView } from '../../shell/find/SearchView.tsx';
import { ConversationScrollArea } from '../ConversationScrollArea.tsx';
import { MessageList } from './MessageList.tsx';

const messageAt = (index: number): Message => ({
  id: `m${index}`,
  role: index % 2 ? 'assistant' : 'user',
  created: 1_700_000_000 + index,
  content: [{ type: 'text', text: `Message ${index}.` }],
  metadata: { userVisible: true, agentVisible: true },
});

const showMessages = (messages: Message[]) =>
  renderScreen(
    <div style={{ height: 400, display: 'flex' }}>
      <ConversationScrollArea className="flex-1">
        <SearchView>
          <MessageList
            sessionId="shown"
            messages={messages}
            toolCallNotifications={new Map()}
            isStreamingMessage={false}
            onMessageUpdate={undefined}
            submitElicitationResponse={undefined}
            hidePendingElicitation
          />
        </SearchView>
      </ConversationScrollArea>
    </div>,
  );

test('the middle of a long conversation opens where it was folded, without moving the reader', async () => {
  await showMessages(Array.from({ length: 300 }, (_, index) => messageAt(index)));
  const showAll = page.getByText('Show all');
  await showAll.hover();
  const top = () => page.getByText('Message 19.').element().getBoundingClientRect().top;
  const place = top();
  await showAll.click();
  for (const next of ['Message 20.', 'Message 99.']) {
    await expect.element(page.getByText(next)).toBeInTheDocument();
    expect(top()).toBeCloseTo(place, 0);
  }
});

test('looking for a text finds it in the folded middle too', async () => {
  await showMessages(Array.from({ length: 300 }, (_, index) => messageAt(index)));
  notify('find-command');
  await page.getByPlaceholder('Search conversation').fill('Message 55.');
  await expect.element(page.getByText('1/1', { exact: true })).toBeVisible();
  await expect.element(page.getByText('Message 55.')).toBeInViewport();
});

test('a model that spent its whole answer on thinking is not passed over in silence', async () => {
  const answer = messageAt(1);
  const thoughts: Message = {
    ...answer,
    content: [{ type: 'thinking', thinking: 'Hm.', signature: '' }],
    metadata: {
      ...answer.metadata,
      outputTokenLimitReached: true,
      outputTokenLimitKind: 'reasoning',
    },
  };
  await showMessages([messageAt(0), thoughts]);
  await expect.element(page.getByText('Resend your message')).toBeVisible();
});

test('an image is shown once, also when a notice cuts its turn', async () => {
  const image = { type: 'image', data: 'AA==', mimeType: 'image/png' } as const;
  const notice = { type: 'systemNotification', notificationType: 'inlineMessage' } as const;
  await showMessages([
    user('Draw'),
    ...step('orvane-image__generate_image', {}, { content: [image] }),
    assistant({ ...notice, msg: 'The conversation was summarised.' }),
    assistant('Here it is.'),
  ]);
  await expect.element(page.getByText('Here it is.')).toBeVisible();
  expect(page.getByRole('img', { name: '生成的图片' }).elements()).toHaveLength(1);
});
