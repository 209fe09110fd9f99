/*
 * Breaks a chat on purpose while a text field beside it holds unsaved edits, and follows the error
 * from the note inside the chat to the outer error screen.
 */
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { bridge, renderScreen } from '../../tests/screen.tsx';
import { createStore, useStore } from '../lib/store.ts';
import { ErrorBoundary } from '../shell/failures/ErrorBoundary.tsx';
import { noteUnsavedEdits } from '../shell/navigation/unsavedEdits.ts';
import { ChatBoundary } from './ChatBoundary.tsx';

test('the failure of a chat waits until the edits beside it are saved', async () => {
  // React logs caught render errors, which would only clutter the output here.
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  bridge.reportUnsavedEdits = bridge.logInfo = () => undefined;
  const isBroken = createStore(false);
  function Chat() {
    if (useStore(isBroken)) throw new Error('A message of an unknown shape');
    return null;
  }
  await renderScreen(
    <ErrorBoundary>
      <ChatBoundary onFailure={() => undefined}>
        <Chat />
      </ChatBoundary>
      <textarea />
    </ErrorBoundary>,
  );
  // The field sits outside ChatBoundary but inside ErrorBoundary, so its text would be lost if the
  // error went up now.
  await page.getByRole('textbox').fill('改了一半');
  noteUnsavedEdits('chat', true);
  isBroken.set(true);
  await expect.element(page.getByRole('alert')).toHaveTextContent('请先保存');
  await expect.element(page.getByRole('textbox')).toHaveValue('改了一半');

  // Clearing the mark alone releases the error; nothing is rendered anew by the test.
  noteUnsavedEdits('chat', false);
  await expect.element(page.getByText('A message of an unknown shape')).toBeVisible();
});
