/*
 * Renders the section over prepared settings and checks what a click or an edit writes back to
 * them.
 */
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { renderScreen } from '../../../tests/screen.tsx';
import { storeSettings } from '../../../tests/storedSettings.ts';
import { ExternalBackendSection } from './ExternalBackendSection.tsx';

const server = { enabled: true, url: 'https://a.example:8443/base/', secret: 'word' };

test('the switch waits for what is stored, and keeps the rest of it', async () => {
  const reading = Promise.withResolvers<void>();
  const settings = storeSettings({ externalNimbreld: server }, reading.promise);
  await renderScreen(<ExternalBackendSection />);
  // `force` skips the wait for an enabled switch, so this click falls into the time of reading and
  // must have no effect. The stored false comes from the second click alone.
  await page.getByRole('switch').click({ force: true });
  reading.resolve();
  await expect.element(page.getByLabelText('Secret Key')).toHaveValue('word');
  await page.getByRole('switch').click();
  await expect.poll(() => settings.externalNimbreld).toEqual({ ...server, enabled: false });
});

// The last address has an allowed scheme; it is the fingerprint stored beside it that demands
// https.
test.each([
  ['https://b.example/acp/', '', 'before /acp'],
  ['https://b.example/#part', '', 'before /acp'],
  ['ftp://b.example', '', 'http or https'],
  ['  ', '', 'Invalid URL format'],
  ['http://b.example', 'AA:BB', 'requires an https URL'],
])(
  '"%s" with the fingerprint "%s" is refused and stays in its field',
  async (url, certFingerprint, reason) => {
    const settings = storeSettings({ externalNimbreld: { ...server, certFingerprint } });
    await renderScreen(<ExternalBackendSection />);
    const address = page.getByLabelText('Backend Base URL');
    await address.fill(url);
    // Leaving the field starts the check. A refused address remains there to be corrected, while
    // the stored one is untouched.
    await userEvent.tab();
    await expect.element(page.getByRole('alert')).toHaveTextContent(reason);
    await expect.element(address).toHaveValue(url);
    expect(settings.externalNimbreld.url).toBe(server.url);
  },
);
