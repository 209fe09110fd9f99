const LAYERS = '[role="menu"], [role="dialog"], [role="alertdialog"]';

/** When the row with the keyboard goes, the row in its place gets it. Returns what ends that. */
export function keepFocusInRows(list: HTMLElement | null): (() => void) | undefined {
  if (!list) return;
  const rows = () => [...list.querySelectorAll('li, tr')];
  let last: { control: Element; place: number } | undefined;

  const note = ({ target }: FocusEvent) => {
    // A menu or a question only borrows the keyboard.
    if (!(target instanceof Element) || target.closest(LAYERS)) return;
    last = undefined;
    if (!list.contains(target) || !target.matches(':focus-visible')) return;
    const before = rows().filter(
      (row) => target.compareDocumentPosition(row) === Node.DOCUMENT_POSITION_PRECEDING,
    );
    last = { control: target, place: before.length };
  };
  const observer = new MutationObserver(() => {
    if (!last || last.control.isConnected || document.activeElement !== document.body) return;
    const row = rows()[last.place] ?? rows().at(-1) ?? list;
    row.querySelector<HTMLElement>('button, input')?.focus({ preventScroll: true });
  });
  observer.observe(list, { childList: true, subtree: true });
  // The question may close later than the row goes.
  observer.observe(document.body, { childList: true });
  document.addEventListener('focusin', note);
  return () => {
    observer.disconnect();
    document.removeEventListener('focusin', note);
  };
}
