/*
 * Renders a conversation of 300 messages in a scroll area 400 pixels high, unfolds its middle and
 * checks that a message above the fold stays where it was on screen.
 */
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { renderScreen } from '../../tests/screen.tsx';
import type { Message } from '../agent/message.ts';
import { ConversationScrollArea } from './ConversationScrollArea.tsx';
import { MessageList } from './MessageList.tsx';

/**
 * The full stop closes the number, so that a search for "Message 20." doesn't also match "Message
 * 200." and its neighbours.
 */
const messages = Array.from({ length: 300 }, (_, index): Message => ({
  id: `m${index}`,
  role: index % 2 ? 'assistant' : 'user',
  created: 1_700_000_000 + index,
  content: [{ type: 'text', text: `Message ${index}.` }],
  metadata: { userVisible: true, agentVisible: true },
}));

test('the middle of a long conversation opens where it was folded, without moving the reader', async () => {
  await renderScreen(
    <div style={{ height: 400, display: 'flex' }}>
      <ConversationScrollArea className="flex-1">
        <MessageList
          sessionId="long"
          messages={messages}
          toolCallNotifications={new Map()}
          isStreamingMessage={false}
          onMessageUpdate={undefined}
          submitElicitationResponse={undefined}
          hidePendingElicitation
        />
      </ConversationScrollArea>
    </div>,
  );
  const showAll = page.getByRole('button', { name: 'Show all' });
  // Hovering scrolls the button into view. The place is measured after that, so the click has no
  // scrolling of its own left to do.
  await showAll.hover();
  const top = () => page.getByText('Message 19.').element().getBoundingClientRect().top;
  const place = top();
  await showAll.click();
  for (const next of ['Message 20.', 'Message 99.']) {
    await expect.element(page.getByText(next)).toBeInTheDocument();
    // With 0 digits the message may shift by less than half a pixel.
    expect(top()).toBeCloseTo(place, 0);
  }
});
