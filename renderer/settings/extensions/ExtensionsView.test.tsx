/*
 * Drives the whole extensions view in a browser, with the configuration replaced by a fixed list
 * of two extensions and with spies around the agent and the secret store. The tests hold a promise
 * open to look at the screen while a trial, a write or an installation is still under way, then
 * settle it and compare the recorded calls. The fixed list never changes after a write, so what a
 * switch shows at the end comes from that list.
 */
import { MemoryRouter } from 'react-router';
import { beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import * as agent from '../../agent/extensions/extensions.ts';
import * as secrets from '../../shell/config/config.ts';
import * as configuration from '../../shell/config/ConfigContext.tsx';
import { toastService } from '../../shell/toasts/toasts.ts';
import { ExtensionsView } from './ExtensionsView.tsx';

// With spy, the modules keep their exports and record the calls; the tests stub just the functions
// whose result matters to them.
vi.mock(import('../../agent/extensions/extensions.ts'), { spy: true });
vi.mock(import('../../shell/config/config.ts'), { spy: true });
vi.mock(import('../../shell/config/ConfigContext.tsx'), { spy: true });

const addExtension = vi.fn<() => Promise<void>>();
const setExtensionEnabled = vi.fn<() => Promise<void>>();
const check = vi.mocked(agent.checkExtension);
const storeSecret = vi.mocked(secrets.upsertConfig);

// The reset has to come first, as it would also wipe the stubs that are set after it.
beforeEach(() => {
  vi.resetAllMocks();
  const config: Partial<ReturnType<typeof configuration.useConfig>> = {
    addExtension,
    setExtensionEnabled,
    getExtensions: async () => [],
    extensionsList: [
      { type: 'stdio', name: 'vault', cmd: 'x', env_keys: ['KEY'], enabled: true },
      { type: 'stdio', name: 'orvane-desktop', cmd: 'x', bundled: true, enabled: false },
    ],
  };
  // The cast hides that just these four members exist; a component that reads another one from the
  // store gets undefined.
  vi.mocked(configuration.useConfig).mockReturnValue(config as Required<typeof config>);
  vi.mocked(agent.getMissingExtensionKeys).mockResolvedValue([]);
  // No path for any browser means that none counts as installed, yet detection ends and the
  // switches become usable.
  bridge.orvaneBrowserStatus = async () => null;
});

/**
 * The router is needed because the view reads the location. Empty view options hold no install
 * link, so no dialog opens by itself.
 */
const openScreen = () =>
  renderScreen(
    <MemoryRouter>
      <ExtensionsView viewOptions={{}} />
    </MemoryRouter>,
  );

/**
 * Ends with Enter in the value field, which submits the form. Each test sets beforehand how the
 * trial goes. Vault can be configured because it is neither built in nor bundled.
 */
async function saveNewSecret() {
  const screen = await openScreen();
  await screen.getByRole('button', { name: 'Configure Vault' }).click();
  await screen.getByRole('button', { name: 'Change the value of KEY' }).click();
  await userEvent.keyboard('new{Enter}');
  return screen;
}

test('who leaves while the extension is tried has changed nothing', async () => {
  // Stays pending until the dialog is closed, so that the save is caught between the trial and the
  // first write.
  const trial = Promise.withResolvers<void>();
  check.mockReturnValue(trial.promise);
  const screen = await saveNewSecret();
  await screen.getByRole('button', { name: 'Cancel' }).click();
  await screen.getByRole('button', { name: 'Close Without Saving' }).click();
  // A trial that succeeds late must not carry on with the save; the empty call lists below prove
  // it.
  trial.resolve();
  await expect.element(screen.getByRole('heading', { name: 'Vault' })).toBeVisible();
  // The typed value reaches the trial directly, before it is stored anywhere.
  expect(check.mock.calls.map(([, typed]) => typed)).toEqual([{ KEY: 'new' }]);
  expect([storeSecret.mock.calls, addExtension.mock.calls]).toEqual([[], []]);
});

test('a secret that cannot be stored keeps the form, and the extension as it was', async () => {
  check.mockResolvedValue();
  // The trial passes and the storing fails, so the extension must not be added after it.
  storeSecret.mockRejectedValue(new Error('The disk is full.'));
  const screen = await saveNewSecret();
  await expect.element(screen.getByRole('alert')).toHaveTextContent('The disk is full.');
  await expect.element(screen.getByLabelText('Value', { exact: true }).first()).toHaveValue('new');
  expect(addExtension).not.toHaveBeenCalled();
});

test('a switch moves at once, takes no second press, and returns after a failure', async () => {
  // While this is pending, the switch shows the position asked for, although the list still says
  // enabled.
  const write = Promise.withResolvers<void>();
  setExtensionEnabled.mockReturnValue(write.promise);
  const toggle = (await openScreen()).getByRole('switch', { name: 'Toggle Vault' });
  await toggle.click();
  // The click left the focus on the switch, so the space bar is a second press, which must not
  // lead to a second call.
  await userEvent.keyboard(' ');
  await expect.element(toggle).not.toBeChecked();
  write.reject(new Error('refused'));
  await expect.element(toggle).toBeChecked();
  expect(setExtensionEnabled.mock.calls).toEqual([['vault', false]]);
});

test('an extension without its program stays off and says why', async () => {
  // The declaration with using puts the real toast function back when the test ends, even if it
  // fails.
  using told = vi.spyOn(toastService, 'error');
  vi.mocked(agent.getMissingExtensionKeys).mockResolvedValue(['orvane-desktop']);
  const screen = await openScreen();
  // Expects a platform other than Windows, since MissingNote chooses this text by platform.
  await expect.element(screen.getByText('Works on Windows only')).toBeVisible();
  const toggle = screen.getByRole('switch', { name: 'Toggle 电脑控制' });
  await toggle.click();
  await expect.element(toggle).not.toBeChecked();
  expect(told.mock.calls).toMatchObject([[{ msg: expect.stringContaining('组件未安装') }]]);
  expect(setExtensionEnabled).not.toHaveBeenCalled();
});

test('a browser is installed before its controller is added, one at a time', async () => {
  // Keeps the installation open, to show that the controller is not added before it ends.
  const installation = Promise.withResolvers<string>();
  bridge.orvaneEnsureBrowser = () => installation.promise;
  const screen = await openScreen();
  await screen.getByRole('switch', { name: '启用 QQ 浏览器 控制器' }).click();
  await expect.element(screen.getByText('正在下载安装浏览器…')).toBeVisible();
  // One running switch locks the others as well.
  await expect.element(screen.getByRole('switch', { name: 'Chrome' })).toBeDisabled();
  expect(addExtension).not.toHaveBeenCalled();
  installation.resolve('C:\\QQBrowser.exe');
  await expect.element(screen.getByText('浏览器已安装')).toBeVisible();
  // The path that the installation gave has to arrive in the arguments. Matching loosely leaves
  // the other fields of the configuration out of the comparison.
  expect(addExtension.mock.calls).toMatchObject([
    ['orvane-browser-qq', { args: ['--executable-path', 'C:\\QQBrowser.exe'] }, true],
  ]);
});
