/*
 * Runs the credentials section against a mocked agent, from the first list through a renewal and a
 * failed deletion to the empty list.
 */
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { renderScreen } from '../../../tests/screen.tsx';
import * as agent from '../../agent/providers/providers.ts';
import { AuthSettingsSection } from './AuthSettingsSection.tsx';

// With `spy` the module keeps its real functions but makes them observable, so each test replaces
// only the ones it needs.
vi.mock(import('../../agent/providers/providers.ts'), { spy: true });

/**
 * `configureProvider` differs from `provider` on purpose here: the sign-in must be called with the
 * former.
 */
const credential = {
  id: 'provider_cache:hub',
  provider: 'hub',
  providerDisplayName: 'Hub',
  name: 'HUB_TOKEN',
  storage: 'provider_cache',
  status: 'expired',
  expiresAt: '2026-03-15T12:00:00Z',
  configured: true,
  hasSecret: false,
  canDelete: true,
  canConfigure: true,
  configureProvider: 'hub-sign-in',
} as const;

test('a credential is renewed, and deleted at the second try', async () => {
  const list = vi.mocked(agent.acpListProviderSecrets).mockResolvedValue([credential]);
  vi.mocked(agent.acpAuthenticateProvider).mockResolvedValue();
  const remove = vi.mocked(agent.acpDeleteProviderSecret);
  // The first deletion fails and later ones succeed.
  remove.mockRejectedValueOnce(new Error('Locked')).mockResolvedValue();
  await renderScreen(<AuthSettingsSection />);
  // The pattern leaves the day open, as noon UTC is already the 16th in the easternmost time
  // zones.
  await expect.element(page.getByText(/Expires Mar 1\d, 2026/)).toBeVisible();
  await page.getByRole('button', { name: 'Reauthorize' }).click();
  // One call for the first load and one after the renewal.
  await expect.poll(() => list.mock.calls).toHaveLength(2);
  expect(agent.acpAuthenticateProvider).toHaveBeenCalledWith('hub-sign-in');

  // Set before the deletion, so that the next reading of the list finds it empty.
  list.mockResolvedValue([]);
  await page.getByRole('button', { name: 'Delete credential' }).click();
  // `exact` is needed because "Delete credential" would match as well.
  const confirm = page.getByRole('button', { name: 'Delete', exact: true });
  await confirm.click();
  await expect.element(page.getByRole('dialog')).not.toHaveTextContent('active provider');
  // Works only if the dialog has stayed open after the failure.
  await confirm.click();
  await expect.element(page.getByText('No locally stored')).toBeVisible();
  expect(remove.mock.calls).toEqual([[credential.id], [credential.id]]);
});
