export const isDialogOpen = (): boolean =>
  document.querySelector('[data-slot="dialog-overlay"][data-open]') !== null;

/** Acts unless a dialog covers the page, which would be lost with what was typed there. */
export function unlessInDialog(act: () => void): void {
  if (!isDialogOpen()) act();
}

/** Acts at once, or as soon as the last dialog has closed. */
export function afterDialogs(act: () => void): void {
  if (!isDialogOpen()) return act();
  const changes = new MutationObserver(() => {
    if (isDialogOpen()) return;
    changes.disconnect();
    act();
  });
  changes.observe(document.body, {
    childList: true,
    subtree: true,
    attributeFilter: ['data-open'],
  });
}
