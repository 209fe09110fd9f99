import type { KeyNotice } from '../in-page/page-events.ts';

/** Accelerator names of keys, and what the page calls the same key. */
const keyNames: Record<string, string> = {
  backspace: 'backspace',
  delete: 'delete',
  down: 'arrowdown',
  esc: 'escape',
  left: 'arrowleft',
  plus: '+',
  return: 'enter',
  right: 'arrowright',
  space: ' ',
  up: 'arrowup',
};

const modifiers: Record<string, 'shift' | 'control' | 'alt' | 'meta'> = {
  alt: 'alt',
  altgr: 'alt',
  cmdorctrl: 'control',
  command: 'meta',
  commandorcontrol: 'control',
  control: 'control',
  ctrl: 'control',
  meta: 'meta',
  option: 'alt',
  shift: 'shift',
  super: 'meta',
};

/** Shift changes what many keys type, so letters and digits are also known by their place. */
function placeOf(code: string): string {
  return code.replace(/^(Key|Digit)/, '').toLowerCase();
}

export function isAcceleratorPressed(accelerator: string, key: KeyNotice): boolean {
  // The input method has the key first.
  if (key.isComposing) return false;
  const parts = accelerator.toLowerCase().replace(/\+$/, 'plus').split('+');
  const wanted = { shift: false, control: false, alt: false, meta: false };
  let name = '';
  for (const part of parts) {
    const modifier = modifiers[part];
    if (modifier) wanted[modifier] = true;
    else name = keyNames[part] ?? part;
  }
  const isSameKey = name === key.key.toLowerCase() || name === placeOf(key.code);
  // A plus sign needs Shift on most keyboards without being meant as a combination with it.
  const isShiftFree = name === '+' && !wanted.shift;
  return (
    isSameKey &&
    (isShiftFree || wanted.shift === key.shift) &&
    wanted.control === key.control &&
    wanted.alt === key.alt &&
    wanted.meta === key.meta
  );
}
