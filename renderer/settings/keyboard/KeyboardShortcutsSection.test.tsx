/*
 * Tests how key presses turn into accelerators, and how the shortcuts screen records, reassigns,
 * toggles and resets them. The screen tests start with open, which stores settings, renders the
 * section and returns the settings object, where they later read what was saved. MessageBoxHost is
 * rendered too, because the questions about reassigning and resetting are answered in its dialog.
 */
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { defaultKeyboardShortcuts, type KeyboardShortcuts } from '../../../shared/settings.ts';
import { renderScreen } from '../../../tests/screen.tsx';
import { storeSettings } from '../../../tests/storedSettings.ts';
import { MessageBoxHost } from '../../shell/dialogs/MessageBoxHost.tsx';
import { KeyboardShortcutsSection } from './KeyboardShortcutsSection.tsx';
import { acceleratorOf, formatAccelerator } from './shortcuts.ts';

const button = (name: string) => page.getByRole('button', { name, exact: true });
const banner = page.getByText('Restart Required');

async function open(changed: Partial<KeyboardShortcuts> = {}) {
  const settings = storeSettings({
    keyboardShortcuts: { ...defaultKeyboardShortcuts, ...changed },
  });
  await renderScreen(
    <>
      <KeyboardShortcutsSection />
      <MessageBoxHost />
    </>,
  );
  return settings;
}

// The first two rows show that the place of the key counts: Shift turns the minus key into _ and
// Alt turns K into ˚, yet - and K are recorded. A modifier alone yields no accelerator, which the
// test reads as an empty string.
test.each([
  [{ key: '_', code: 'Minus', ctrlKey: true, shiftKey: true }, 'Ctrl+Shift+-', '⌘+⇧+-'],
  [{ key: '˚', code: 'KeyK', metaKey: true, altKey: true }, 'Ctrl+Alt+K', '⌘+⌥+K'],
  [{ key: '+', code: 'NumpadAdd', ctrlKey: true }, 'Ctrl+Plus', '⌘+Plus'],
  [{ key: 'Escape', code: 'Escape' }, 'Esc', 'Esc'],
  [{ key: 'Shift', code: 'ShiftLeft', shiftKey: true }, '', ''],
])('%j is recorded as "%s"', (press, elsewhere, onMac) => {
  const accelerator = acceleratorOf(new KeyboardEvent('keydown', press)) ?? '';
  const shown = ['win32', 'darwin'].map((platform) => formatAccelerator(accelerator, platform));
  expect(shown).toEqual([elsewhere, onMac]);
});

test('a combination in use is taken over only when the user agrees', async () => {
  const settings = await open();
  // This is the button of focusWindow, the first id of the first category. A locator is resolved
  // at each use, so after the save it finds the button of the row that has come back.
  const change = button('Change').first();
  await change.click();
  await userEvent.keyboard('{Control>}g{/Control}');
  await expect.element(page.getByRole('alert')).toHaveTextContent('already used by Find Next');
  await button('Save').click();
  // The search is limited to the dialog because the recorder has a Cancel button of its own.
  await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click();
  // Declining leaves the recorder open with the combination still in it, and nothing is saved.
  await expect.element(button('Ctrl+G')).toBeVisible();
  expect(settings.keyboardShortcuts).toEqual(defaultKeyboardShortcuts);

  await button('Save').click();
  await button('Reassign Shortcut').click();
  await expect.element(page.getByText('Disabled')).toBeVisible();
  expect(settings.keyboardShortcuts).toMatchObject({
    focusWindow: 'CommandOrControl+G',
    findNext: null,
  });
  await expect.element(change).toHaveFocus();
  // No restart is due for focusWindow, even though findNext, which lost its shortcut, is an id
  // that needs one.
  await expect.element(banner).not.toBeInTheDocument();
});

test('a space is recorded like any key, and Escape then gives up', async () => {
  const settings = await open();
  await button('Change').first().click();
  await userEvent.keyboard(' ');
  await expect.element(button('Space')).toBeVisible();
  // The recording ended with the space, so Escape now cancels; during a recording it would be
  // recorded itself.
  await userEvent.keyboard('{Escape}');
  await expect.element(button('Change').first()).toHaveFocus();
  expect(settings.keyboardShortcuts).toEqual(defaultKeyboardShortcuts);
});

test('a shortcut comes back as its default, and all of them by a reset', async () => {
  // F5 differs from the default, which lets the test tell a return to the default from a return to
  // the last value.
  const settings = await open({ newChat: 'F5', find: null });
  const newChat = page.getByRole('switch', { name: 'New Chat', exact: true });
  await newChat.click();
  // The click waits for the banner, so it also proves that switching off asked for a restart.
  await button('Dismiss').click();
  await newChat.click();
  await expect.poll(() => settings.keyboardShortcuts.newChat).toBe('CommandOrControl+T');
  await button('Dismiss').click();
  await button('Reset All Shortcuts').click();
  await button('Reset to Defaults').click();
  await expect.element(banner).toBeVisible();
  expect(settings.keyboardShortcuts).toEqual(defaultKeyboardShortcuts);
});
