/*
 * Runs the configuration dialog in a browser against a spied provider module, so that each test
 * decides what the agent answers. The tests cover a save that fails and is repeated, the refusal
 * to delete the provider in use, a device code arriving during sign-in, and an adapter that
 * becomes ready step by step. They share one provider builder and one stored, masked key; the rest
 * is set up per test.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { renderScreen } from '../../../tests/screen.tsx';
import { sendAppEvent } from '../../agent/appEvents.ts';
import * as agent from '../../agent/providers/providers.ts';
import { ProviderConfigurationModal } from './ProviderConfigurationModal.tsx';

// With `spy: true` the module keeps its real functions and wraps them as spies, so a function that
// a test reaches without giving it an answer runs for real.
vi.mock(import('../../agent/providers/providers.ts'), { spy: true });

/**
 * A required secret with both sign-in flags off, which leads to the plain key form. The device
 * code test switches the flags on in a copy.
 */
const configKey = {
  name: 'P_API_KEY',
  required: true,
  secret: true,
  default: null,
  oauth_flow: false,
  device_code_flow: false,
  primary: true,
};

/**
 * The change is merged into `metadata` alone. Top-level flags such as `is_configured` have to be
 * spread over the result, as the removal test does.
 */
function provider(change: Partial<agent.ProviderDetails['metadata']> = {}): agent.ProviderDetails {
  return {
    name: 'p',
    provider_type: 'Builtin',
    is_configured: false,
    is_available: false,
    visible_in_setup: true,
    deprecated: false,
    featured: true,
    uses_acp: true,
    metadata: {
      name: 'p',
      display_name: 'Provider P',
      description: 'Models of P',
      default_model: '',
      model_doc_link: '',
      config_keys: [configKey],
      known_models: [],
      ...change,
    },
  };
}

beforeEach(() => {
  // The stored key comes back masked. The first test expects this mask as the placeholder, not as
  // the field's value.
  vi.mocked(agent.acpReadProviderConfig).mockResolvedValue([
    { key: 'P_API_KEY', value: '••••', isSet: true, isSecret: true, required: true },
  ]);
});

test('a new key survives a refused save, and is what the next save sends', async () => {
  const save = vi.mocked(agent.acpSaveProviderConfig);
  // The answers are used up in order: the first save fails, the second succeeds.
  save.mockRejectedValueOnce(new Error('The disk is full')).mockResolvedValueOnce();
  const onConfigured = vi.fn<() => void>();
  const screen = await renderScreen(
    <ProviderConfigurationModal
      provider={provider()}
      onClose={() => undefined}
      onConfigured={onConfigured}
    />,
  );
  const field = screen.getByLabelText(/API Key/);
  await expect.element(field).toHaveAttribute('placeholder', '••••');
  // The next step types into whatever holds the focus, so this has to be settled first.
  await expect.element(field).toHaveFocus();
  await userEvent.keyboard('new-key{Enter}');
  await expect.element(screen.getByText('The disk is full')).toBeVisible();
  await screen.getByRole('button', { name: 'Go Back' }).click();
  // The error view replaces the form, so the text is still here only because the dialog, not the
  // form, holds the values.
  await expect.element(field).toHaveValue('new-key');
  await screen.getByRole('button', { name: 'Submit' }).click();
  await expect.poll(() => onConfigured).toHaveBeenCalledOnce();
  expect(save.mock.calls.at(-1)).toEqual(['p', [{ key: 'P_API_KEY', value: 'new-key' }]]);
});

test('the provider in use is not removed', async () => {
  // The default provider's id equals the name of the provider shown, which turns the delete
  // request into a refusal.
  vi.mocked(agent.acpReadDefaults).mockResolvedValue({ providerId: 'p', modelId: 'm' });
  const remove = vi.mocked(agent.acpDeleteProviderConfig).mockResolvedValue();
  const screen = await renderScreen(
    <ProviderConfigurationModal
      provider={{ ...provider(), is_configured: true }}
      onClose={() => undefined}
    />,
  );
  await screen.getByRole('button', { name: 'Delete Provider' }).click();
  const ok = screen.getByRole('button', { name: 'Ok' });
  await expect.element(ok).toHaveFocus();
  await expect.element(screen.getByText('Confirm Delete')).not.toBeInTheDocument();
  await ok.click();
  await expect.element(screen.getByLabelText(/API Key/)).toBeVisible();
  expect(remove).not.toHaveBeenCalled();
});

test('the code for the provider’s page appears while the sign-in still waits', async () => {
  // Held open by hand, so that the assertions in between run while the sign-in is certainly still
  // pending.
  const signedIn = Promise.withResolvers<void>();
  vi.mocked(agent.acpAuthenticateProvider).mockReturnValue(signedIn.promise);
  const onClose = vi.fn<() => void>();
  const key = { ...configKey, oauth_flow: true, device_code_flow: true };
  const screen = await renderScreen(
    <ProviderConfigurationModal provider={provider({ config_keys: [key] })} onClose={onClose} />,
  );
  await screen.getByRole('button', { name: 'Sign in with Provider P' }).click();
  const code = { verificationUri: 'https://p.example/device', expiresIn: 900 };
  sendAppEvent('nimbrel:device-code', { ...code, providerId: 'p', userCode: 'ABCD-1234' });
  // Sent after the matching event on purpose: if codes were not told apart by provider, 'WRONG'
  // would replace 'ABCD-1234'.
  sendAppEvent('nimbrel:device-code', { ...code, providerId: 'other', userCode: 'WRONG' });
  await expect.element(screen.getByText('ABCD-1234')).toBeVisible();
  expect(onClose).not.toHaveBeenCalled();
  signedIn.resolve();
  // No `onConfigured` is passed here, so a finished sign-in ends in `onClose`.
  await expect.poll(() => onClose).toHaveBeenCalledOnce();
});

test('a missing adapter shows its steps; once it is there and signed in, the user goes on', async () => {
  // No keys but some steps, together with `uses_acp`, selects the adapter panel.
  const details = provider({ config_keys: [], setup_steps: ['See https://p.example/setup'] });
  const ready = { ...details, is_available: true };
  const missing = { provider: details, connectionChecked: false, readinessError: null };
  const found = { provider: ready, connectionChecked: true, readinessError: null };
  // One answer is taken when the dialog opens and one for each of the two clicks on 'Check again':
  // adapter missing, adapter found but without an account, then ready.
  vi.mocked(agent.acpRefreshProviderDetails)
    .mockResolvedValueOnce(missing)
    .mockResolvedValueOnce({ ...found, readinessError: 'No account' })
    .mockResolvedValueOnce(found);
  vi.mocked(agent.acpEnableProvider).mockResolvedValue(ready);
  const onConfigured = vi.fn<(configured: agent.ProviderDetails) => void>();
  const screen = await renderScreen(
    <ProviderConfigurationModal
      provider={details}
      onClose={() => undefined}
      onConfigured={onConfigured}
    />,
  );
  await expect.element(screen.getByText('ACP adapter not found')).toBeVisible();
  await expect.element(screen.getByRole('link')).toHaveTextContent('https://p.example/setup');
  await screen.getByRole('button', { name: 'Check again' }).click();
  await expect.element(screen.getByText('No account')).toBeVisible();
  await expect.element(screen.getByRole('listitem')).toBeVisible();
  // Being available is not enough; the readiness error still holds the button back.
  await expect.element(screen.getByText('Choose model')).not.toBeInTheDocument();
  await screen.getByRole('button', { name: 'Check again' }).click();
  await screen.getByRole('button', { name: 'Choose model' }).click();
  // The callback gets what `acpEnableProvider` returned, not the details the dialog was opened
  // with.
  await expect.poll(() => onConfigured).toHaveBeenCalledWith(ready);
});
