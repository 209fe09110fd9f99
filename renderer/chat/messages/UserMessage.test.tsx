/*
 * Drives the edit flow of a rendered user message in a browser, from the edit button to the update
 * callback. A helper stubs the bridge, renders the message under a session id and opens the
 * editor; each test then uses the field and the buttons and checks what the callback received. The
 * failed and busy cases put state into the shared session store under ids of their own, which
 * keeps it away from the tests that use 'idle'.
 */
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { user } from '../../../tests/messages.ts';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import { acpChatSessionActions } from '../../agent/conversation/chatSessionStore.ts';
import { createNotice } from '../../agent/message.ts';
import { buildExpertSelection, expertTeams } from '../../team/expertTeams.ts';
import { appendExpertSection, buildFileSection } from '../../team/messageSections.ts';
import { UserMessage } from './UserMessage.tsx';

const field = page.getByRole('textbox');
const button = (name: string) => page.getByRole('button', { name });

/**
 * The bridge is stubbed before rendering because opening the editor already logs a line. The
 * message id is returned since the callback is expected to receive it.
 */
async function openEditor(text: string, sessionId: string) {
  const logged: string[] = [];
  bridge.logInfo = (line) => void logged.push(line);
  bridge.reportUnsavedEdits = () => undefined;
  const message = user(text);
  const update = vi.fn();
  await renderScreen(
    <UserMessage message={message} sessionId={sessionId} onMessageUpdate={update} />,
  );
  await button('Edit message:').click();
  return { id: message.id, update, logged };
}

test('an edited message keeps its file and its expert, and none of its words is logged', async () => {
  const [expert] = expertTeams[0]!.members;
  // Builds the full stored text around the given words. Using it for both the start and the
  // expectation shows that only the words changed.
  const stored = (words: string) =>
    appendExpertSection(
      `${words}\n\n${buildFileSection({ name: 'a.txt', text: 'Figures' })}`,
      expert,
      buildExpertSelection(expert).instruction,
    );
  const { id, update, logged } = await openEditor(stored('Sum up'), 'idle');
  // The field shows the file as a marker line and leaves out the expert section.
  await expect.element(field).toHaveValue('Sum up\n\n📎 a.txt');
  await field.fill('Shorten\n\n📎 a.txt');
  await button('Edit message in place').click();
  expect(update.mock.calls).toEqual([[id, stored('Shorten'), 'edit', []]]);
  expect(logged.join()).not.toMatch(/Sum up|Shorten/);
});

test('an empty or unchanged message is not sent again', async () => {
  const { update } = await openEditor('Sum up', 'idle');
  // A lone space counts as empty, so the alert appears and the editor stays open for the next
  // attempt.
  await field.fill(' ');
  await button('Edit message in place').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('Message cannot be empty');
  // The trailing space is trimmed before comparing, so the editor closes without an update.
  await field.fill('Sum up ');
  await button('Edit message in place').click();
  await expect.element(field).not.toBeInTheDocument();
  expect(update).not.toHaveBeenCalled();
});

test('an unchanged message whose answer failed is sent again', async () => {
  const { id, update } = await openEditor('Sum up', 'failed');
  const failure = createNotice('notice', 'Refused', undefined, 'model');
  // The stored message must carry the id of the rendered one, because the check for a missing
  // answer looks it up by id.
  acpChatSessionActions.setMessages('failed', [{ ...user('Sum up'), id }, failure]);
  await button('Edit message in place').click();
  expect(update.mock.calls).toEqual([[id, 'Sum up', 'edit', []]]);
});

test('while the agent works a message can only be forked', async () => {
  // Streaming blocks the edit in place, while a fork goes through even with unchanged words.
  acpChatSessionActions.setChatState('busy', 'streaming');
  const { id, update } = await openEditor('Sum up', 'busy');
  await expect.element(button('Edit message in place')).toBeDisabled();
  await button('Fork session').click();
  expect(update.mock.calls).toEqual([[id, 'Sum up', 'fork', []]]);
});
