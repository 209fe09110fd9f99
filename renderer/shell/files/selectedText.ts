/** On the page while its text is read: the style sheet then has the pieces of each name inline. */
const IS_READ = 'data-is-read';
const { documentElement } = document;

/** The selected text. To the browser the pieces of a name would be lines of their own. */
export function readSelectedText(): string {
  const selection = getSelection();
  if (selection?.type !== 'Range') return String(selection ?? '');
  documentElement.toggleAttribute(IS_READ, true);
  const text = selection.toString();
  documentElement.toggleAttribute(IS_READ, false);
  return text;
}

/** The same for what the browser copies. */
export function copyNamesWhole(): void {
  const prepare = () => {
    documentElement.toggleAttribute(IS_READ, true);
    // It copies right after the event. The next frame shows the names as they were.
    requestAnimationFrame(() => documentElement.toggleAttribute(IS_READ, false));
  };
  addEventListener('copy', prepare, true);
}
