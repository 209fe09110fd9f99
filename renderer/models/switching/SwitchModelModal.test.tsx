/*
 * Runs SwitchModelModal in a browser with the agent's provider calls replaced by spies, and checks
 * what the dialog saves in the end. The mocks are shared by the tests and set up anew before each
 * one; a test then overrides just the answers it cares about.
 */
import type { ComponentProps } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { renderScreen } from '../../../tests/screen.tsx';
import * as agent from '../../agent/providers/providers.ts';
import { defaultModel } from '../modelAndProvider.ts';
import { SwitchModelModal } from './SwitchModelModal.tsx';

vi.mock(import('../../agent/providers/providers.ts'), { spy: true });

/**
 * The model that should be picked stands second among the known models, so merely taking the first
 * would fail the tests.
 */
const provider: agent.ProviderDetails = {
  name: 'p',
  provider_type: 'Builtin',
  is_configured: true,
  is_available: true,
  visible_in_setup: true,
  deprecated: false,
  featured: true,
  uses_acp: false,
  metadata: {
    name: 'p',
    display_name: 'Provider P',
    description: '',
    default_model: '',
    model_doc_link: '',
    config_keys: [],
    known_models: [{ name: 'other' }, { name: 'gpt-4o' }],
  },
};

const save = vi.mocked(agent.acpSaveDefaults);
const details = vi.mocked(agent.acpGetProviderDetails);
const onClose = vi.fn<() => void>();

// The reset has to come first, since it would wipe the answers that are set after it. The default
// model is a shared store, so it is emptied here too.
beforeEach(() => {
  vi.resetAllMocks();
  vi.mocked(agent.acpListSettingsProviderDetails).mockResolvedValue([provider]);
  vi.mocked(agent.acpListProviderModels).mockResolvedValue([]);
  vi.mocked(agent.acpReadThinkingEffort).mockResolvedValue(null);
  details.mockResolvedValue(provider);
  save.mockResolvedValue();
  defaultModel.set({ model: null, provider: null });
});
// Undoes the spy on window.appConfig, which would otherwise turn later tests to predefined models.
afterEach(() => vi.restoreAllMocks());

const openDialog = (props: Partial<ComponentProps<typeof SwitchModelModal>>) =>
  renderScreen(
    <SwitchModelModal sessionId={null} setView={() => undefined} onClose={onClose} {...props} />,
  );

test('who agrees before the models are there gets the best one of them', async () => {
  // Holds the provider's details back until the test resolves them, so that Enter arrives while
  // the models are still loading.
  const models = Promise.withResolvers<agent.ProviderDetails>();
  details.mockReturnValue(models.promise);
  const screen = await openDialog({ initialProvider: 'p' });
  await expect.element(screen.getByRole('button', { name: 'Select model' })).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  expect(save).not.toHaveBeenCalled();
  models.resolve(provider);
  await expect.poll(() => onClose).toHaveBeenCalledOnce();
  // Exactly one save proves that the early Enter was carried out once, and with the preferred
  // model.
  expect(save.mock.calls).toEqual([['p', 'gpt-4o']]);
});

test('an emptied model stays empty; one that is not listed is typed', async () => {
  const screen = await openDialog({ initialProvider: 'p' });
  const model = screen.getByRole('combobox', { name: 'Select a model' });
  await expect.element(model).toHaveTextContent('gpt-4o');
  // The provider and the model select both have a clear button; the model's comes last.
  await screen.getByRole('button', { name: 'Clear selection' }).last().click();
  await screen.getByRole('button', { name: 'Select model' }).click();
  await expect.element(screen.getByRole('alert')).toHaveTextContent('Please select or enter');
  await model.click();
  await screen.getByRole('option', { name: 'Enter a model not listed' }).click();
  await expect.element(screen.getByLabelText('Custom model name')).toHaveFocus();
  // The spaces around the name are there to be trimmed before it is saved.
  await userEvent.keyboard(' own-model {Enter}');
  await expect.poll(() => save.mock.calls).toEqual([['p', 'own-model']]);
});

test('a chat whose provider is gone is asked for another', async () => {
  const screen = await openDialog({ sessionProvider: 'removed', sessionModel: 'm' });
  // With the provider gone no model field is rendered, so the provider select is the one combobox.
  await screen.getByRole('combobox').click();
  await expect.element(screen.getByRole('option', { name: 'Provider P' })).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await screen.getByRole('button', { name: 'Select model' }).click();
  await expect.element(screen.getByRole('alert')).toHaveTextContent('Please select a provider');
});

test('of an installation’s own models one is chosen, with an effort if it thinks', async () => {
  const models = [{ id: 1, name: 'deep', provider: 'p', alias: 'Deep', reasoning: true }];
  // Answers with the list for whichever key is asked.
  vi.spyOn(window.appConfig, 'get').mockReturnValue(JSON.stringify(models));
  const saveEffort = vi.mocked(agent.acpSaveThinkingEffort).mockResolvedValue();
  const screen = await openDialog({});
  await screen.getByRole('button', { name: 'Select model' }).click();
  // No current model matches an entry by name, so nothing is preselected and the first submit
  // shows the fault.
  await expect.element(screen.getByRole('alert')).toHaveTextContent('Please select a model');
  await screen.getByText('Deep').click();
  // Neither a stored effort nor one in the entry exists, so the effort falls back to off.
  await expect.element(screen.getByRole('combobox')).toHaveTextContent('Off');
  await screen.getByRole('button', { name: 'Select model' }).click();
  await expect.poll(() => save.mock.calls).toEqual([['p', 'deep']]);
  expect(saveEffort.mock.calls).toEqual([['off']]);
});
