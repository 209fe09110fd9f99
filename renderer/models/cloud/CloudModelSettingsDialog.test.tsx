/*
 * Takes the settings dialog through a failed read, a retry and a slow save, replacing the bridge's
 * `orvaneModelSettings` before each stage to decide the answer.
 */
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import { CloudModelSettingsDialog } from './CloudModelSettingsDialog.tsx';

/**
 * Without medium among the efforts the middle preset has nothing to offer, and 极致 falls through to
 * high.
 */
const answerWith = (effort: string) => ({
  result: { models: [{ id: 'm', effort, efforts: ['minimal', 'high'] }] },
});

test('settings are read again after a failure; while they are saved the dialog stays', async () => {
  const onClose = vi.fn<() => void>();
  bridge.orvaneModelSettings = async () => ({ error: '请重新登录' });
  const screen = await renderScreen(
    <CloudModelSettingsDialog model="m" current onClose={onClose} onSaved={() => undefined} />,
  );
  await expect.element(screen.getByRole('alert')).toHaveTextContent('请重新登录');
  bridge.orvaneModelSettings = async () => answerWith('');
  await screen.getByRole('button', { name: '重试模型设置' }).click();
  const save = screen.getByRole('button', { name: '保存模型设置' });
  await expect.element(save).toBeDisabled();
  await expect.element(screen.getByRole('button', { name: '均衡' })).not.toBeInTheDocument();

  // Left unresolved so that Escape is pressed while the save is still running.
  const saved = Promise.withResolvers<ReturnType<typeof answerWith>>();
  bridge.orvaneModelSettings = () => saved.promise;
  await screen.getByRole('button', { name: '极致' }).click();
  await save.click();
  await userEvent.keyboard('{Escape}');
  saved.resolve(answerWith('high'));
  await expect.element(screen.getByText('已保存此模型的设置。')).toBeVisible();
  // The saved effort now equals the chosen one, so there is nothing left to save.
  await expect.element(save).toBeDisabled();
  expect(onClose).not.toHaveBeenCalled();
});
