/** Marks what is selected while its text is read: the style sheet then has names in it inline. */
const IS_READ = 'data-is-read';

/** To the browser the pieces of a name would be lines of their own. Answers how to part them again. */
function joinNames(): () => void {
  const selection = getSelection();
  const shared = selection?.rangeCount ? selection.getRangeAt(0).commonAncestorContainer : null;
  // To mark the whole page would have all names on it laid out anew for a few words.
  const element = shared instanceof Element ? shared : shared?.parentElement;
  element?.toggleAttribute(IS_READ, true);
  return () => element?.toggleAttribute(IS_READ, false);
}

export function readSelectedText(): string {
  const partNames = joinNames();
  const text = String(getSelection() ?? '');
  partNames();
  return text;
}

/** Joins names in what the browser copies right after the event, before the next frame. */
export function copyNamesWhole(): void {
  addEventListener('copy', () => requestAnimationFrame(joinNames()), true);
}
