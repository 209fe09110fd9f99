/*
 * Renders the switches twice with the configuration in different orders and expects the card
 * headings in the same order.
 */
import { MemoryRouter } from 'react-router';
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { renderScreen } from '../../../tests/screen.tsx';
import * as configuration from '../../shell/config/ConfigContext.tsx';
import { ExtensionSwitches } from './ExtensionSwitches.tsx';

// With `spy` the module keeps its real behaviour, but its exports can be given return values for a
// test.
vi.mock(import('../../shell/config/ConfigContext.tsx'), { spy: true });

type Configuration = ReturnType<typeof configuration.useConfig>;

const todo = { type: 'builtin', name: 'todo', enabled: true } as const;
const apps = { type: 'builtin', name: 'apps', enabled: true } as const;

test('a card stays in its place when the configuration lists its extension elsewhere', async () => {
  const titles = async (extensionsList: Configuration['extensionsList']) => {
    const config: Partial<Configuration> = { extensionsList };
    vi.mocked(configuration.useConfig).mockReturnValue(config as Required<typeof config>);
    const { unmount } = await renderScreen(
      <MemoryRouter>
        <ExtensionSwitches missingKeys={[]} />
      </MemoryRouter>,
    );
    const found = page.getByRole('heading', { level: 3 }).elements();
    const texts = found.map(({ textContent }) => textContent);
    // Removes the first screen, or its headings would be counted with those of the second.
    await unmount();
    return texts;
  };
  const before = await titles([todo, apps]);
  // Two empty lists would be equal as well, so this makes sure that cards were found.
  expect(before).toHaveLength(2);
  expect(await titles([apps, { ...todo, enabled: false }])).toEqual(before);
});
