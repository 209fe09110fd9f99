/*
 * Renders the settings panel against stubbed calls to the agent and checks that switching the kind
 * of chat template loses neither the chosen built-in name nor the written text. The calls that
 * save are the evidence: the test reads what was last sent, not what the screen shows.
 */
import { expect, test, vi } from 'vitest';
import { renderScreen } from '../../../tests/screen.tsx';
import { defaultLocalModelSettings } from '../../../shared/localModelSettings.ts';
import * as agent from '../../agent/providers/localModels.ts';
import { ModelSettingsPanel } from './ModelSettingsPanel.tsx';

// With spy the real functions stay in place but are recorded, so just those stubbed below stop
// calling through.
vi.mock(import('../../agent/providers/localModels.ts'), { spy: true });

test('a chosen and a written template are there again after a look at the other kinds', async () => {
  const chatTemplate = { type: 'builtin', name: 'llama3' } as const;
  const settings = { ...defaultLocalModelSettings, chatTemplate };
  vi.mocked(agent.readLocalModelSettings).mockResolvedValue(settings);
  vi.mocked(agent.listBuiltinChatTemplates).mockResolvedValue(['chatml', 'llama3']);
  const update = vi.mocked(agent.updateLocalModelSettings).mockResolvedValue(settings);
  const screen = await renderScreen(<ModelSettingsPanel modelId="m" />);
  const choose = async (kind: string) => {
    await screen.getByRole('combobox', { name: 'Chat template', exact: true }).click();
    await screen.getByRole('option', { name: kind }).click();
  };
  // The second argument of a save is the whole settings object; before the first save this gives
  // undefined.
  const last = () => update.mock.lastCall?.[1].chatTemplate;

  await choose('Custom');
  await screen.getByRole('textbox', { name: /template/i }).fill('{{ messages }}');
  await choose('Built-in');
  // Saving is asynchronous, so the check repeats until the expected template has been sent.
  await expect.poll(last).toEqual(chatTemplate);
  await choose('Custom');
  await expect.poll(last).toEqual({ type: 'custom_inline', template: '{{ messages }}' });
});
