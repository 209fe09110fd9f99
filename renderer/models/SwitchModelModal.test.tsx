/*
 * Checks that SwitchModelModal holds a submit that comes while the models are still loading, and
 * carries it out with the preferred model once they arrive. The functions of the agent module are
 * replaced by fixed answers, except that the provider's details stay pending until the test
 * resolves them.
 */
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { renderScreen } from '../../tests/screen.tsx';
import * as agent from '../agent/providers.ts';
import { SwitchModelModal } from './SwitchModelModal.tsx';

vi.mock(import('../agent/providers.ts'), { spy: true });

/**
 * The preferred model stands second and default_model is empty, so neither the order of the list
 * nor a default can explain the expected 'gpt-4o'.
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

test('who agrees before the models are there gets the best one of them', async () => {
  const models = Promise.withResolvers<agent.ProviderDetails>();
  vi.mocked(agent.acpListSettingsProviderDetails).mockResolvedValue([provider]);
  vi.mocked(agent.acpGetProviderDetails).mockReturnValue(models.promise);
  vi.mocked(agent.acpListProviderModels).mockResolvedValue([]);
  vi.mocked(agent.acpReadThinkingEffort).mockResolvedValue(null);
  const save = vi.mocked(agent.acpSaveDefaults).mockResolvedValue();
  const onClose = vi.fn<() => void>();
  const screen = await renderScreen(
    <SwitchModelModal
      sessionId={null}
      initialProvider="p"
      setView={() => undefined}
      onClose={onClose}
    />,
  );
  // Giving initialProvider puts the first focus on the submit button, so Enter alone is enough to
  // agree.
  await expect.element(screen.getByRole('button', { name: 'Select model' })).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  expect(save).not.toHaveBeenCalled();
  models.resolve(provider);
  await vi.waitFor(() => expect(save.mock.calls).toEqual([['p', 'gpt-4o']]));
  await vi.waitFor(() => expect(onClose).toHaveBeenCalledOnce());
});
