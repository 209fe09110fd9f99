/*
 * Walks through a failed and then a successful bug report and looks at the address that would be
 * opened. The diagnostics, the tracker check and the opening of links are all replaced, so nothing
 * leaves the page.
 */
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import { getDiagnostics } from '../../agent/session/diagnostics.ts';
import { isPublished } from '../../shell/projectLinks.ts';
import { DiagnosticsDialog } from './DiagnosticsDialog.tsx';

vi.mock(import('../../agent/session/diagnostics.ts'), { spy: true });
vi.mock(import('../../shell/projectLinks.ts'), { spy: true });

test('a bug can be filed after a failed try; only the summary goes into the address', async () => {
  const opened: string[] = [];
  bridge.openExternal = async (url) => {
    opened.push(url);
    return 'opened';
  };
  // Without a published tracker the dialog would not offer the button for filing a bug.
  vi.mocked(isPublished).mockReturnValue(true);
  // Settled by hand, which holds the first try open long enough to see Cancel disabled.
  const first = Promise.withResolvers<unknown>();
  const system = {
    os: 'linux',
    os_version: '6',
    architecture: 'x64',
    app_version: '1',
    provider: 'p',
  };
  vi.mocked(getDiagnostics)
    .mockReturnValueOnce(first.promise)
    .mockResolvedValue({ system: { ...system, user: 'private' }, session: 'private' });
  const onClose = vi.fn<() => void>();
  await renderScreen(<DiagnosticsDialog sessionId="s" onClose={onClose} />);

  await page.getByRole('button', { name: 'File Bug' }).click();
  await expect.element(page.getByRole('button', { name: 'Cancel' })).toBeDisabled();
  first.reject(new Error('Gone'));
  await page.getByRole('button', { name: 'File Bug' }).click();
  // One call in all: the failed try left the dialog open.
  await expect.poll(() => onClose.mock.calls).toHaveLength(1);
  const [body] = opened.map((url) => new URL(url).searchParams.get('body'));
  // Missing extensions leave the template's example, and a provider without a model stands alone.
  expect(body).toMatch(/Arch:\*\* linux 6 x64\n[^]*enabled:\*\* \[e\.g\.[^]*Model:\*\* p\n/);
  expect(opened.join()).not.toContain('private');
});
