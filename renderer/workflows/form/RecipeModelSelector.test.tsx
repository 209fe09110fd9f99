/*
 * Tests the model selector in a rendered screen with a fixed set of providers and models. Picker
 * plays the parent that owns the choice, and copies its state into the shared choices array, which
 * the tests compare after each step. The setup before each test gives one configured provider, one
 * that is not, and a single model called "small".
 */
import { useState } from 'react';
import { beforeEach, expect, test, vi } from 'vitest';
import { renderScreen } from '../../../tests/screen.tsx';
import * as agent from '../../agent/providers/providers.ts';
import * as models from '../../models/modelAndProvider.ts';
import { RecipeModelSelector } from './RecipeModelSelector.tsx';

// With spy, the modules keep their real exports; those that need fixed answers are replaced before
// each test.
vi.mock(import('../../agent/providers/providers.ts'), { spy: true });
vi.mock(import('../../models/modelAndProvider.ts'), { spy: true });

/**
 * Always read as the pair of provider and model, in that order.
 */
const choices: (string | undefined)[] = [];

function Picker({ provider: first, model: saved }: { provider?: string; model?: string }) {
  const [provider, setProvider] = useState(first);
  const [model, setModel] = useState(saved);
  // Overwrites both entries in place on each render, so the array holds the latest state instead
  // of growing into a history.
  choices.splice(0, 2, provider, model);
  return (
    <RecipeModelSelector
      selectedProvider={provider}
      selectedModel={model}
      onProviderChange={setProvider}
      onModelChange={setModel}
    />
  );
}

/**
 * The cast allows for leaving out the other properties of ProviderDetails; the selector reads just
 * these three.
 */
const provider = (name: string, is_configured: boolean) =>
  ({ name, is_configured, metadata: { display_name: name } }) as agent.ProviderDetails;

beforeEach(() => {
  vi.mocked(agent.acpListProviderDetails).mockResolvedValue([
    provider('Local', true),
    provider('Unused', false),
  ]);
  // Answers for whichever providers are asked about, so the list matches what the selector
  // filtered out beforehand.
  vi.mocked(models.fetchProviderModels).mockImplementation(async (asked) =>
    asked.map((of) => ({
      provider: of,
      models: [{ name: 'small', provider: of.name }],
      error: null,
      warning: null,
    })),
  );
});

// "Unused" is not configured, so no model list exists for it and "old" cannot be among the offered
// names. That alone must bring up the text field, without a click.
test('a model that nobody lists stays to be read and changed', async () => {
  const screen = await renderScreen(<Picker provider="Unused" model="old" />);
  const name = screen.getByRole('textbox', { name: 'Model (Optional)' });
  await expect.element(name).toHaveValue('old');
  await name.fill('older');
  expect(choices).toEqual(['Unused', 'older']);
  await screen.getByRole('button', { name: 'Back to model list' }).click();
  expect(choices).toEqual(['Unused', undefined]);
});

test('another provider takes the model away', async () => {
  const screen = await renderScreen(<Picker provider="Local" model="small" />);
  await screen.getByRole('combobox', { name: 'Model (Optional)' }).click();
  await expect.element(screen.getByRole('option', { name: 'small' })).toBeVisible();
  await screen.getByRole('option', { name: 'Enter a model not listed...' }).click();
  await screen.getByRole('textbox', { name: 'Model (Optional)' }).fill('mine');
  expect(choices).toEqual(['Local', 'mine']);
  await screen.getByRole('combobox', { name: 'Provider (Optional)' }).click();
  // The menu is open at this point, so the missing option shows that providers without
  // configuration are filtered out.
  await expect.element(screen.getByRole('option', { name: 'Unused' })).not.toBeInTheDocument();
  await screen.getByRole('option', { name: 'Use default provider' }).click();
  expect(choices).toEqual([undefined, undefined]);
});
