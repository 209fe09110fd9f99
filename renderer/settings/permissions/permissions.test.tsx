/*
 * Drives the approval mode selector through to the tool levels in a rendered screen, with the
 * agent's tool calls and the configuration replaced by mocks. The setup before each test supplies
 * one configuration and two tools, and openRules brings the screen to the rules dialog. The tests
 * cover when a mode is marked, which extensions are listed, and how picks are saved.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { renderScreen } from '../../../tests/screen.tsx';
import * as agent from '../../agent/extensions/tools.ts';
import * as configuration from '../../shell/config/ConfigContext.tsx';
import { ChatProvider, emptyChat } from '../../shell/navigation/ChatContext.tsx';
import { ApprovalModeSelector } from './ApprovalModeSelector.tsx';

// With spy, the modules keep their real exports and wrap them as mocks, so a test replaces just
// the functions it needs.
vi.mock(import('../../agent/extensions/tools.ts'), { spy: true });
vi.mock(import('../../shell/config/ConfigContext.tsx'), { spy: true });

const upsert = vi.fn<() => Promise<void>>();
const save = vi.mocked(agent.setToolPermissions);
/**
 * The fields that the stdio entries share; the spread comes first, so an entry can override
 * enabled.
 */
const program = { type: 'stdio', cmd: 'x', enabled: true } as const;

beforeEach(() => {
  vi.resetAllMocks();
  const config: Partial<ReturnType<typeof configuration.useConfig>> = {
    config: { NIMBREL_MODE: 'approve' },
    upsert,
    getExtensions: async () => [],
    extensionsList: [
      { ...program, name: 'beta' },
      { ...program, name: 'gamma', bundled: true },
      { ...program, name: 'off', enabled: false },
      { type: 'builtin', name: 'zeta', enabled: true },
    ],
  };
  // The cast lets a partial configuration pass as a whole one, so a component that reads another
  // field of it gets undefined here.
  vi.mocked(configuration.useConfig).mockReturnValue(config as Required<typeof config>);
  // One tool has a stored level and the other has none, which are the two cases that
  // hasChangedLevel has to tell apart.
  vi.mocked(agent.listTools).mockResolvedValue([
    { name: 'beta__read', description: 'Reads. Then more.', permission: 'always_allow' },
    { name: 'beta__write' },
  ]);
});

async function openRules(sessionId: string) {
  const screen = await renderScreen(
    <ChatProvider chat={{ ...emptyChat, sessionId }} setChat={() => undefined} contextKey="hub">
      <ApprovalModeSelector />
    </ChatProvider>,
  );
  // "Manual" and "Smart" each have a gear with this name, so one must be chosen; last() takes that
  // of "Smart", and both open the same dialog.
  await screen.getByRole('button', { name: 'Permission Rules' }).last().click();
  await expect.element(screen.getByRole('heading', { name: 'Extension rules' })).toBeVisible();
  return screen;
}

test('a mode is not marked before it is stored', async () => {
  // A promise that never settles holds the write in progress for the rest of the test.
  upsert.mockReturnValue(new Promise(() => undefined));
  const screen = await renderScreen(<ApprovalModeSelector />);
  await screen.getByText('Smart', { exact: false }).click();
  expect(upsert.mock.calls).toEqual([['NIMBREL_MODE', 'smart_approve', false]]);
  // The configuration still says "approve", so "Manual" keeps the mark despite the click on
  // "Smart".
  await expect.element(screen.getByRole('radio', { name: /^Manual/ })).toBeChecked();
});

test('the gear lists the enabled extensions; without a chat they have no tools to set', async () => {
  // The empty session id makes useTools report that there is no session.
  const screen = await openRules('');
  const rows = screen.getByRole('listitem').elements();
  // A row's text content is its title and description run together without a space.
  const own = '智能体自带工具不属于任何扩展的工具。';
  // The disabled extension "off" is missing, and the order is the one compareExtensions produces,
  // not that of the configured list.
  expect(rows.map((row) => row.textContent)).toEqual([own, 'zeta', 'gamma', 'beta']);
  await screen.getByRole('button', { name: 'beta' }).click();
  await expect.element(screen.getByText('No active session')).toBeVisible();
  expect(screen.getByRole('button', { name: 'Save Changes' }).query()).toBeNull();
  expect(upsert).not.toHaveBeenCalled();
});

test('picks go in one call, in the order touched, and outlast a failed one', async () => {
  const screen = await openRules('s1');
  const saveButton = screen.getByRole('button', { name: 'Save Changes' });
  const pick = async (tool: string, level: string) => {
    await screen.getByRole('combobox', { name: tool }).click();
    const option = screen.getByRole('option', { name: level });
    await option.click();
    // The next tool's list has the same ones.
    await expect.element(option).not.toBeInTheDocument();
  };
  await screen.getByRole('button', { name: 'beta' }).click();
  await expect.element(screen.getByText('Reads.', { exact: true })).toBeVisible();
  await pick('beta__read', 'Never allow');
  // Back to the stored level, so the save button must be disabled again although the tool has been
  // touched.
  await pick('beta__read', 'Always allow');
  await expect.element(saveButton).toBeDisabled();
  // Choosing what the placeholder already showed is a real change, because this tool has no stored
  // level.
  await pick('beta__write', 'Ask before');

  // The first save fails and later ones succeed. The second click can find the button just because
  // the dialog stays open after the failure.
  save.mockRejectedValueOnce(new Error('gone')).mockResolvedValue();
  await saveButton.click();
  await saveButton.click();
  await expect.element(saveButton).not.toBeInTheDocument();
  // The retry carries both picks, including "beta__read", which is back at its stored level, in
  // the order in which they were first touched.
  expect(save).toHaveBeenLastCalledWith([
    { toolName: 'beta__read', permission: 'always_allow' },
    { toolName: 'beta__write', permission: 'ask_before' },
  ]);
});
