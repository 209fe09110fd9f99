const REST_AFTER_MS = 10_000;
const PROPERTY = 'caret-animation';
/** All that a larger element holds would inherit the property, and be styled anew with each key. */
const FOCUSED_FIELD = ':is(input, textarea, [contenteditable]):focus';

/**
 * A blinking caret has the window drawn anew twice each second, all day. Like that of many
 * systems it stands still when nobody has typed or clicked for a while.
 */
export function restCaret(): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let resting: HTMLElement | undefined;
  const wake = () => {
    resting?.style.removeProperty(PROPERTY);
    resting = undefined;
    clearTimeout(timer);
    timer = setTimeout(() => {
      resting = document.querySelector<HTMLElement>(FOCUSED_FIELD) ?? undefined;
      resting?.style.setProperty(PROPERTY, 'manual');
    }, REST_AFTER_MS);
  };
  for (const name of ['keydown', 'pointerdown', 'focusin']) addEventListener(name, wake, true);
}
