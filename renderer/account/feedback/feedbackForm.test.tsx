import { expect, test } from 'vitest';
import { bridge } from '../../../tests/screen.tsx';
import { createFeedbackForm } from './feedbackForm.ts';

const fileOf = (size: number, type = 'video/mp4') =>
  new File([new Uint8Array(size)], 'file', { type });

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
    return { result: {} };
  };
  const form = createFeedbackForm();
  form.setText('慢');
  await Promise.all([form.submit('lin'), form.submit('lin')]);
  expect(form.state.get().error).toBe('未收到提交结果，请重试。');
  await form.submit('lin');
  form.setText('很慢');
  await form.submit('lin');
  expect(keys.map((key) => keys.indexOf(key))).toEqual([0, 0, 2]);
});
