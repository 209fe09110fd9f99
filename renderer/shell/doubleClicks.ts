const CONTROLS =
  'button, a, input, select, textarea, summary, [role="button"], [role^="menuitem"], [role="option"]';
/** Such a control says what it would do next, and stays the same control all the same. */
const TOGGLES = '[aria-pressed], [aria-expanded], [aria-checked]';

function controlAt(target: EventTarget | null): Element | null {
  if (!(target instanceof Element)) return null;
  return target.closest(CONTROLS) ?? target.closest('label')?.control ?? null;
}

const wording = (control: Element | null): string | undefined =>
  control?.matches(TOGGLES)
    ? undefined
    : `${control?.textContent} ${control?.ariaLabel} ${control?.getAttribute('title')}`;

/**
 * Many people double-click everything. What the first click has put under the pointer, such as the
 * question whether to delete, gets none of the clicks that follow: nobody has read it yet. A button
 * that now says something else is another control, since React goes on using its element.
 */
export function ignoreClicksOnWhatReplaced(): void {
  let pressed: Element | null = null;
  let said: string | undefined;
  /** On some systems the click that activates the window never comes here, only the one after it. */
  let hasSeenFirst = false;
  const handleClick = (event: MouseEvent) => {
    const control = controlAt(event.target);
    if (event.detail < 2 || !hasSeenFirst) {
      [pressed, said, hasSeenFirst] = [control, wording(control), true];
    } else if (control !== pressed || wording(control) !== said) {
      event.preventDefault();
      event.stopImmediatePropagation();
    }
  };
  addEventListener('click', handleClick, true);
  addEventListener('focus', () => {
    hasSeenFirst = false;
  });
}
