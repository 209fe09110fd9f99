/*
 * Tests the message list in a real browser page, since folding, scroll position and visibility
 * need real layout. `showMessages` puts the list into a scroll area of fixed height together with
 * the search view, and the tests then act as a reader would: click, search, copy. They cover the
 * folded middle, answers without text, the copy button, and images and files that could appear
 * twice.
 */
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { assistant, call, result, step, user, withMetadata } from '../../../tests/messages.ts';
import { bridge, notify, renderScreen } from '../../../tests/screen.tsx';
import type { Message, MessageContent } from '../../agent/message.ts';
import { ChatFileContext, type ChatFiles } from '../../shell/files/chatFiles.ts';
import { SearchView } from '../../shell/find/SearchView.tsx';
import { ConversationScrollArea } from '../ConversationScrollArea.tsx';
import { MessageList } from './MessageList.tsx';

/**
 * Even indexes are the user and odd ones the assistant. The full stop in the text matters:
 * `getByText` matches parts of a text, so "Message 19" would also find "Message 190", but "Message
 * 19." does not.
 */
const messageAt = (index: number): Message => ({
  id: `m${index}`,
  role: index % 2 ? 'assistant' : 'user',
  created: 1_700_000_000 + index,
  content: [{ type: 'text', text: `Message ${index}.` }],
  metadata: { userVisible: true, agentVisible: true },
});

/**
 * The fixed height makes the area scroll. Without `files` there is no project, so a test about
 * products must pass them.
 */
const showMessages = (
  messages: Message[],
  { files, isBusy = false }: { files?: ChatFiles; isBusy?: boolean } = {},
) =>
  renderScreen(
    <div style={{ height: 400, display: 'flex' }}>
      <ConversationScrollArea className="flex-1">
        <SearchView>
          <ChatFileContext value={files}>
            <MessageList
              sessionId="shown"
              messages={messages}
              toolCallNotifications={new Map()}
              isStreamingMessage={isBusy}
              onMessageUpdate={undefined}
              submitElicitationResponse={undefined}
              hidePendingElicitation
            />
          </ChatFileContext>
        </SearchView>
      </ConversationScrollArea>
    </div>,
  );

test('the middle of a long conversation opens where it was folded, without moving the reader', async () => {
  await showMessages(Array.from({ length: 300 }, (_, index) => messageAt(index)));
  const showAll = page.getByText('Show all');
  // Hovering scrolls the button into view before the position is measured. Otherwise the click
  // could scroll the page itself and spoil the comparison.
  await showAll.hover();
  // Looks the element up again at each call, so it gives the place after the latest drawing.
  const top = () => page.getByText('Message 19.').element().getBoundingClientRect().top;
  const place = top();
  await showAll.click();
  // The middle is drawn in portions, so the place is compared once near the fold and once much
  // further on. A precision of 0 allows less than half a pixel of movement.
  for (const next of ['Message 20.', 'Message 99.']) {
    await expect.element(page.getByText(next)).toBeInTheDocument();
    expect(top()).toBeCloseTo(place, 0);
  }
});

test('looking for a text finds it in the folded middle too', async () => {
  await showMessages(Array.from({ length: 300 }, (_, index) => messageAt(index)));
  notify('find-command');
  // Just one message matches: "Message 155." does not contain "Message 55.", hence 1/1 below.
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
  // The answer holds thinking and no text, so the advice to resend is what tells the reader that
  // nothing more will come.
  await showMessages([messageAt(0), thoughts]);
  await expect.element(page.getByText('Resend your message')).toBeVisible();
});

test.each([
  ['its own provider', 'other', true],
  ['the cloud', 'custom_orvane_cloud', true],
  ['its own provider, still at work', 'other', false],
  ['the cloud, still at work', 'custom_orvane_cloud', false],
])('what a model says beside its last call can be copied: %s', async (_name, provider, isOver) => {
  const metadata = { inference: { provider, requestedModel: 'm' }, usage: { cost: 1 } };
  // One round of work: the assistant speaks and calls a tool, then the result comes back in a user
  // message.
  const said = (text: string, id: string) => [
    withMetadata(assistant(text, call(id, 'developer__shell')), metadata as object),
    user(result(id)),
  ];
  // A silent notice closes the turn without an answer, so the words beside the last call have to
  // stand in for one.
  const end = { type: 'systemNotification', notificationType: 'inlineMessage', msg: 'Silent' };
  await showMessages(
    [
      user('Write'),
      ...said('First this.', 'a'),
      ...said('All done.', 'b'),
      // Some models begin each call with a blank text.
      ...said('\n', 'c'),
      ...(isOver ? [assistant(end as MessageContent)] : []),
    ],
    { isBusy: !isOver },
  );
  await expect.element(page.getByText('All done.')).toBeVisible();
  const copy = page.getByRole('article').getByRole('button', { name: 'Copy' });
  // While the agent works there is no copy button, since more words may follow.
  expect(copy.elements()).toHaveLength(isOver ? 1 : 0);
  if (!isOver) return;
  // The steps are opened first, so that "First this." is on the page and its absence from the
  // copied text proves something.
  await page.getByRole('button', { name: /查看任务步骤/ }).click();
  await expect.element(page.getByText('First this.')).toBeVisible();
  const write = vi.spyOn(navigator.clipboard, 'write').mockResolvedValue();
  await copy.click();
  const [item] = write.mock.lastCall?.[0] ?? [];
  const copied = await (await item?.getType('text/html'))?.text();
  expect(copied).toContain('All done.');
  expect(copied).not.toContain('First this.');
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
  // The notice falls between the image and the answer and cuts the turn in two. Waiting for the
  // later part makes sure both are drawn before the images are counted.
  await expect.element(page.getByText('Here it is.')).toBeVisible();
  expect(page.getByRole('img', { name: '生成的图片' }).elements()).toHaveLength(1);
});

test('each document of an answer is listed once: as a product, or masked among the changes', async () => {
  bridge.previewSize = async () => 5;
  const files = { root: '/project', open: () => {}, browse: () => {}, review: () => {} };
  // One document that becomes a product, one whose name looks like a secret, and two code files.
  // The first goes to the products, which leaves three for the changes.
  const paths = ['C#学习/Basic English.docx', 'password=4711.docx', 'a.py', 'Main.kt'];
  await showMessages(
    [user('Write'), ...paths.flatMap((path) => step('create_file', { path })), assistant('Done.')],
    { files },
  );
  const products = page.getByRole('region', { name: '本轮产物' });
  await expect.element(products.getByRole('button', { name: /^打开 / })).toHaveTextContent('Basic');
  const summary = page.getByRole('region', { name: '本轮文件变更' });
  await expect.element(summary).toHaveTextContent('另有 3 个文件');
  const rows = summary.getByRole('listitem');
  const names = rows.elements().map((row) => row.querySelector('[title]')?.textContent);
  expect(names).toEqual(['password=•••', 'a.py', 'Main.kt']);
});
