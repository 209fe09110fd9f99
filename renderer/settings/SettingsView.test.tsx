/*
 * Opens the settings by a link to a tab that depends on a feature, first without that feature and
 * then with it.
 */
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { renderScreen } from '../../tests/screen.tsx';
import { useFeatures } from '../shell/config/FeaturesContext.tsx';
import { NavigationProvider } from '../shell/navigation/NavigationContext.tsx';
import { SettingsView } from './SettingsView.tsx';

// With `spy` the module keeps its real code, and the test replaces only what `useFeatures`
// returns.
vi.mock(import('../shell/config/FeaturesContext.tsx'), { spy: true });

test('a tab that the agent does not offer is neither listed nor opened by a link', async () => {
  const features = vi
    .mocked(useFeatures)
    .mockReturnValue({ localInference: false, isLoading: true });
  const view = () => (
    <NavigationProvider>
      <SettingsView
        onClose={() => undefined}
        setView={() => undefined}
        viewOptions={{ section: 'local-inference' }}
      />
    </NavigationProvider>
  );
  const screen = await renderScreen(view());
  const heading = (name: string) => page.getByRole('heading', { name, level: 1 });
  await expect.element(heading('Models')).toBeVisible();
  expect(page.getByRole('tab', { name: 'Local Inference' }).elements()).toEqual([]);

  // The link stays the same in both renders, so the tab can open now only if the view still
  // remembers it as the wanted one.
  features.mockReturnValue({ localInference: true, isLoading: false });
  await screen.rerender(view());
  await expect.element(heading('Local Inference')).toBeVisible();
});
