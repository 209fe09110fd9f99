/*
 * Drives the whole model picker in a browser against a faked bridge. The fakes read health and
 * efforts at the time of the call, so a test can change them before it renders. Covered are
 * choosing by keys, a save that has no effect, presets that follow the ranking, and a preset
 * picked before its session exists.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import type { ModelHealth } from '../../../shared/cloudCatalogs.ts';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import { CloudModelPicker } from './CloudModelPicker.tsx';
import { sessionModelPresets } from './useCloudModelPreset.ts';

const models = ['fast-1', 'slow-1', 'slow-2'];
/**
 * One rank for each preset, by position, and the lowest is the best. Requests and successes are
 * equal, so only the ranks tell the models apart.
 */
const ranked = (...ranks: [number, number, number]): ModelHealth => ({
  requests: 9,
  successes: 9,
  ranks,
});
let health: Record<string, ModelHealth>;
/** What the account has chosen, as the cloud keeps it. */
let efforts: Record<string, string>;

beforeEach(() => {
  // Each model leads in one place: fast-1 in the first, slow-1 in the second, slow-2 in the third.
  health = { 'fast-1': ranked(0, 1, 2), 'slow-1': ranked(1, 0, 1), 'slow-2': ranked(2, 2, 0) };
  efforts = {};
  // This store outlives a single test, so a preset left in it would reach the next one.
  sessionModelPresets.set(new Map());
  bridge.orvaneGetModelHealth = async () => health;
  bridge.orvaneGetModelPrices = async () => [];
  // Stands for both reading and saving. Only a call with a model and an effort changes anything,
  // and either way the settings of all models come back.
  bridge.orvaneModelSettings = async (_action, data = {}) => {
    if ('model' in data && 'effort' in data) efforts[String(data.model)] = String(data.effort);
    const entries = models.map((id) => ({
      id,
      effort: efforts[id] ?? '',
      efforts: ['low', 'high'],
    }));
    return { result: { models: entries } };
  };
});

const shared = { models, onConfigure: () => undefined };

test('model and effort are chosen by keys alone', async () => {
  const onChange = vi.fn<(id: string) => void>();
  const screen = await renderScreen(
    <CloudModelPicker {...shared} sessionId="s1" model="fast-1" onChange={onChange} />,
  );
  const trigger = screen.getByRole('button', { name: '模型：fast-1' });
  await expect.element(trigger).toBeVisible();
  await userEvent.keyboard('{Tab}{Enter}');
  await expect.element(screen.getByRole('button', { name: 'fast-1', exact: true })).toHaveFocus();
  const effort = screen.getByRole('button', { name: '思考强度' });
  // The settings have arrived once this is false; before that ArrowRight would not open the list.
  await expect.element(effort).toHaveAttribute('aria-disabled', 'false');
  // Down moves to slow-1, right goes into its card.
  await userEvent.keyboard('{ArrowDown}{ArrowRight}');
  await expect.element(effort).toHaveFocus();
  await userEvent.keyboard('{ArrowRight}');
  // Nothing has been saved yet, so the default is current and gets the focus as the last entry.
  await expect.element(screen.getByRole('button', { name: '模型默认', exact: true })).toHaveFocus();
  // One step up from the default is "high", the last of the two efforts.
  await userEvent.keyboard('{ArrowUp}{Enter}');
  await expect.element(effort).toHaveTextContent('高');
  await expect.element(effort).toHaveFocus();
  // Left returns from the card to the models, where Enter picks slow-1 and closes the picker.
  await userEvent.keyboard('{ArrowLeft}{Enter}');
  await expect.element(trigger).toHaveFocus();
  // The effort is kept for slow-1 alone. The true marks a choice by the user; a move made by a
  // preset passes false.
  expect([efforts, onChange.mock.calls]).toEqual([{ 'slow-1': 'high' }, [['slow-1', true]]]);
});

test('a save that the cloud ignores is said to have failed, and the keys go on from the list', async () => {
  // The answer never contains an effort, so the saved value cannot be found in it.
  bridge.orvaneModelSettings = async () => ({
    result: { models: [{ id: 'fast-1', efforts: ['low', 'high'] }] },
  });
  const screen = await renderScreen(
    <CloudModelPicker {...shared} sessionId="s1" model="fast-1" onChange={() => undefined} />,
  );
  await screen.getByRole('button', { name: '模型：fast-1' }).click();
  const effort = screen.getByRole('button', { name: '思考强度' });
  await expect.element(effort).toHaveAttribute('aria-disabled', 'false');
  await effort.click();
  const high = screen.getByRole('button', { name: '高', exact: true });
  await high.click();
  await expect.element(screen.getByRole('alert')).toHaveTextContent('未能核对保存结果');
  await expect.element(high).toHaveFocus();
  // Here Escape closes only the list of values: the card is still there and its fact takes the
  // focus.
  await userEvent.keyboard('{Escape}');
  await expect.element(effort).toHaveFocus();
  await expect.element(effort).toHaveTextContent('模型默认');
});

test('a preset goes on with the model that is now the best, but not in the middle of a turn', async () => {
  // Presets are kept by session id, so this must match the sessionId given to the picker.
  sessionModelPresets.set(new Map([['s1', 'mode:1']]));
  const onChange = vi.fn<(id: string) => void>();
  const picker = (paused: boolean) => (
    <CloudModelPicker
      {...shared}
      sessionId="s1"
      model="slow-1"
      routingPaused={paused}
      onChange={onChange}
    />
  );
  // For mode:1 the second rank counts: fast-1 now has 0 and slow-1 has 1, so the session's model
  // is no longer the best.
  health = { ...health, 'slow-1': ranked(1, 1, 1), 'fast-1': ranked(0, 0, 2) };
  const screen = await renderScreen(picker(true));
  await expect.element(screen.getByRole('button', { name: '均衡 · slow-1' })).toBeVisible();
  // The ranking is known once the preset's row shows the new best.
  await screen.getByRole('button', { name: '均衡 · slow-1' }).click();
  await expect.element(screen.getByRole('button', { name: /^均衡\s*fast-1/ })).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(screen.getByRole('dialog')).not.toBeInTheDocument();
  // Means something only because the new ranking has been seen by now; earlier, the call could
  // merely have been late.
  expect(onChange).not.toHaveBeenCalled();
  await screen.rerender(picker(false));
  // Ending the pause is enough to bring the change, with no further action by the user.
  await expect.poll(() => onChange.mock.calls).toEqual([['fast-1', false]]);
});

test('without a ranking from the cloud a preset leaves the model alone', async () => {
  sessionModelPresets.set(new Map([['s1', 'mode:1']]));
  bridge.orvaneGetModelHealth = async () => {
    throw new Error('模型状态数据已过期');
  };
  const onChange = vi.fn<(id: string) => void>();
  // With the usual ranking mode:1 would move from slow-2 to slow-1, so staying put shows that the
  // failed request is what counts.
  const picker = <CloudModelPicker {...shared} sessionId="s1" model="slow-2" onChange={onChange} />;
  const screen = await renderScreen(picker);
  // Drawing again waits for what the failed question has set off.
  await screen.rerender(picker);
  expect(onChange).not.toHaveBeenCalled();
});

test('a preset chosen before the first message stays with the session', async () => {
  // With no session id there is no key to store the preset under yet.
  const screen = await renderScreen(
    <CloudModelPicker {...shared} sessionId={null} model="slow-1" onChange={() => undefined} />,
  );
  await screen.getByRole('button', { name: '模型：slow-1' }).click();
  await screen.getByRole('button', { name: /^均衡/ }).click();
  await expect.element(screen.getByRole('button', { name: '模型：均衡 · slow-1' })).toBeVisible();
  // Some only tell that a session was made, not which.
  window.dispatchEvent(new CustomEvent('session-created'));
  // The event without an id must not use up the waiting preset, which belongs to this session.
  window.dispatchEvent(new CustomEvent('session-created', { detail: { session: { id: 'new' } } }));
  // Compares the whole store, so an entry left under a missing id would fail too.
  expect([...sessionModelPresets.get()]).toEqual([['new', 'mode:1']]);
});
