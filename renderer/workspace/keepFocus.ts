/**
 * Does what may take `control` away, with its tab or with the whole panel. Whoever uses the keyboard
 * then goes on from the tab in front, or from the panel's switch.
 */
export async function keepingFocus(control: Element, act: () => unknown): Promise<void> {
  const workspace = control.closest('[data-workspace]');
  await act();
  requestAnimationFrame(() => {
    const focused = document.activeElement;
    if (focused !== document.body && focused?.checkVisibility()) return;
    const places = '[data-workspace-toggle], .ov-preview-tab[aria-current] > button:first-child';
    [...(workspace?.querySelectorAll<HTMLElement>(places) ?? [])]
      .findLast((place) => place.checkVisibility())
      ?.focus();
  });
}

/** Whether the caret stands in a file of the panel. Taken from it, the next letters would go to the chat. */
export const hasCaretInFile = (): boolean =>
  !!document.activeElement?.matches('[data-chat-file] :is(input, textarea)');
