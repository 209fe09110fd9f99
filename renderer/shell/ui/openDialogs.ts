const OPEN_OVERLAY = '[data-slot="dialog-overlay"][data-open]';

export const isDialogOpen = (): boolean => document.querySelector(OPEN_OVERLAY) !== null;

/** A dialog that does not hold the element lies over it. */
export function isCovered(element: Element): boolean {
  const top = [...document.querySelectorAll(OPEN_OVERLAY)].at(-1);
  return top?.parentElement?.contains(element) === false;
}

const followers = new Set<() => void>();

/** Calls `listener` whenever a dialog has opened; the returned function ends that. */
export function followDialogs(listener: () => void): () => void {
  followers.add(listener);
  return () => {
    followers.delete(listener);
  };
}

export const tellDialogOpened = (): void => followers.forEach((listener) => listener());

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
