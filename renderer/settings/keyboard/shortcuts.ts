/*
 * Turns key presses into accelerators, formats these for display and finds shortcuts that share
 * one. An accelerator is kept as words joined by plus signs, with CommandOrControl for either
 * platform, and only formatting makes it specific.
 */
import type { KeyboardShortcuts } from '../../../shared/settings.ts';

export type ShortcutId = keyof KeyboardShortcuts;

/**
 * Sets the order on screen. An id left out would get no row and would be missed by findConflict.
 */
export const shortcutCategories = [
  { category: 'global', ids: ['focusWindow', 'quickLauncher'] },
  {
    category: 'application',
    ids: ['newChat', 'newChatWindow', 'openDirectory', 'settings', 'toggleNavigation'],
  },
  { category: 'search', ids: ['find', 'findNext', 'findPrevious'] },
  { category: 'window', ids: ['alwaysOnTop'] },
] as const;

export function needsRestart(id: ShortcutId): boolean {
  return !['focusWindow', 'quickLauncher', 'toggleNavigation'].includes(id);
}

/** The shortcut besides `id` that has this accelerator. */
export function findConflict(
  shortcuts: KeyboardShortcuts,
  id: ShortcutId,
  accelerator: string | null,
): ShortcutId | undefined {
  if (!accelerator) return undefined;
  // Texts are compared as they are, so modifiers must come in the same order, as acceleratorOf
  // writes them.
  return shortcutCategories
    .flatMap(({ ids }) => ids)
    .find((other) => other !== id && shortcuts[other] === accelerator);
}

export function formatAccelerator(accelerator: string, platform: string): string {
  const isMac = platform === 'darwin';
  // CommandOrControl has to be replaced first, or replacing Command would leave ⌘OrControl.
  const text = accelerator
    .replace('CommandOrControl', isMac ? '⌘' : 'Ctrl')
    .replace('Command', '⌘')
    .replace('Control', 'Ctrl');
  return isMac ? text.replace('Alt', '⌥').replace('Shift', '⇧') : text;
}

/** The values and the places of keys; a place does not change with the layout or with Shift. */
const keyNames: ReadonlyMap<string, string> = new Map([
  [' ', 'Space'],
  ['Space', 'Space'],
  ['ArrowUp', 'Up'],
  ['ArrowDown', 'Down'],
  ['ArrowLeft', 'Left'],
  ['ArrowRight', 'Right'],
  ['Escape', 'Esc'],
  ['Enter', 'Return'],
  ['Minus', '-'],
  ['Equal', '='],
  ['BracketLeft', '['],
  ['BracketRight', ']'],
  ['Backslash', '\\'],
  ['Semicolon', ';'],
  ['Quote', "'"],
  ['Comma', ','],
  ['Period', '.'],
  ['Slash', '/'],
  ['Backquote', '`'],
]);

type KeyPress = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'>;

function keyName({ key, code }: KeyPress): string {
  // The place goes before the value: Shift with the minus key arrives as _ but gives -, and KeyK
  // gives K under any modifier.
  const named = /^(?:Digit|Key)(\w)$/.exec(code)?.[1] ?? keyNames.get(code) ?? keyNames.get(key);
  if (named) return named;
  // The sign itself joins the words of an accelerator.
  if (key === '+') return 'Plus';
  return key.length === 1 ? key.toUpperCase() : key;
}

/** Answers nothing while only modifiers are down. */
export function acceleratorOf(press: KeyPress): string | undefined {
  if (['Control', 'Meta', 'Alt', 'AltGraph', 'Shift'].includes(press.key)) return undefined;
  // Ctrl and Meta become the same word, so Ctrl+K and ⌘+K are stored alike.
  return [
    (press.ctrlKey || press.metaKey) && 'CommandOrControl',
    press.altKey && 'Alt',
    press.shiftKey && 'Shift',
    keyName(press),
  ]
    .filter(Boolean)
    .join('+');
}
