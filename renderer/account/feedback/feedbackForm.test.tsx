/*
 * Checks the form by itself and through the dialog, with the bridge's answers replaced. The first
 * two tests make their own forms. The others go through `openFeedback`, whose forms are kept per
 * account for as long as the module is loaded, so their user names and the order of the visits
 * matter.
 */
import { expect, test } from 'vitest';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import { hasUnsavedEdits } from '../../shell/navigation/unsavedEdits.ts';
import { accountState } from '../panel/accountState.ts';
import { FeedbackDialog } from './FeedbackDialog.tsx';
import { createFeedbackForm, openFeedback } from './feedbackForm.ts';

const fileOf = (size: number, type = 'video/mp4') =>
  new File([new Uint8Array(size)], 'file', { type });

// Every case starts with one attachment of one byte. Four more make five, and 52,428,800 more
// bytes are one above the limit.
test.each([
  ['一次最多上传 4 个附件。', [1, 1, 1, 1].map((size) => fileOf(size))],
  ['请选择有效的', [fileOf(1), fileOf(0)]],
  ['请选择有效的', [fileOf(1, 'image/svg+xml')]],
  ['附件合计不能超过 50 MB。', [fileOf(52_428_800)]],
])('"%s" leaves the attachments as they were', (text, added) => {
  const form = createFeedbackForm();
  form.addFiles([fileOf(1)]);
  form.addFiles(added);
  const { error, attachments } = form.state.get();
  expect([error, attachments.length]).toEqual([expect.stringContaining(text), 1]);
});

test('a double press sends once, a retry keeps its key, and an edit takes a new one', async () => {
  const keys: string[] = [];
  bridge.orvaneProfile = async (_username, _operation, data) => {
    keys.push((data as { key: string }).key);
    // An answer without an id counts as a failure, so the form stays open for another attempt.
    return { result: {} };
  };
  const form = createFeedbackForm();
  form.setText('慢');
  // The second call comes while the first still waits, and must do nothing.
  await Promise.all([form.submit('lin'), form.submit('lin')]);
  expect(form.state.get().error).toBe('未收到提交结果，请重试。');
  await form.submit('lin');
  form.setText('很慢');
  await form.submit('lin');
  // Each key is replaced by the place where it first occurred: the retry repeats key 0, and the
  // edit brings a new one. Three entries also show that the double press sent once.
  expect(keys.map((key) => keys.indexOf(key))).toEqual([0, 0, 2]);
});

test('what one account has not sent waits for it, and nobody else is asked about it', async () => {
  bridge.reportUnsavedEdits = () => undefined;
  // Returns whether unsent text was noted before the dialog opened, and what the box held then.
  const visit = async (username: string, writes?: string) => {
    accountState.set({ ...accountState.get(), profile: { username, balance: 0 } });
    const wasNoted = hasUnsavedEdits('feedback');
    const screen = await renderScreen(<FeedbackDialog account={username} onClose={() => {}} />);
    const box = screen.getByRole('textbox');
    const found = (box.element() as HTMLTextAreaElement).value;
    if (writes) await box.fill(writes);
    await screen.unmount();
    return [wasNoted, found];
  };
  expect(await visit('lin', '慢')).toEqual([false, '']);
  expect(await visit('wang')).toEqual([false, '']);
  expect(await visit('lin')).toEqual([true, '慢']);

  bridge.orvaneProfile = async () => ({ result: { id: 1 } });
  const screen = await renderScreen(<FeedbackDialog account="lin" onClose={() => {}} />);
  await screen.getByRole('button', { name: '提交反馈' }).click();
  await expect.element(screen.getByRole('status')).toBeVisible();
  expect(hasUnsavedEdits('feedback')).toBe(false);
});

test('feedback that was begun before the account was known is noted as its own', async () => {
  bridge.reportUnsavedEdits = () => undefined;
  accountState.set({ ...accountState.get(), profile: undefined });
  const form = openFeedback();
  // The form was opened under the empty owner and must now move to this one.
  accountState.set({ ...accountState.get(), profile: { username: 'new', balance: 0 } });
  form.setText('慢');
  expect([hasUnsavedEdits('feedback'), openFeedback()]).toEqual([true, form]);
});
