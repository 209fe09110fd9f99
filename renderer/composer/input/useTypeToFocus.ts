import { type RefObject, useEffect } from 'react';

const TEXT_FIELD =
  'input, textarea, select, [role=textbox], [contenteditable]:not([contenteditable="false"])';
/** Lists that answer to letters, and questions that keep the focus. */
const TAKES_LETTERS =
  '[role=menu], [role=listbox], [role=tree], [role=grid], [role=combobox], [role=tablist], [role=dialog], [role=alertdialog]';
const TAKES_BLANKS =
  'button, a, summary, input, audio, video, [role=button], [role=checkbox], [role=radio], [role=switch], [role=menuitem], [role=tab], [role=link]';

function belongsElsewhere(key: string): boolean {
  const focused = document.activeElement;
  if (!focused || focused === document.body) return false;
  return (
    focused.matches(TEXT_FIELD) ||
    focused.closest(TAKES_LETTERS) !== null ||
    (key === ' ' && focused.matches(TAKES_BLANKS))
  );
}

/** A letter typed while no field has the focus goes into the text box. */
export function useTypeToFocus(
  input: RefObject<HTMLTextAreaElement | null>,
  isActive: boolean,
): void {
  useEffect(() => {
    if (!isActive) return;
    const listening = new AbortController();
    const focusInput = (event: KeyboardEvent) => {
      const { key, ctrlKey, metaKey, defaultPrevented } = event;
      if (defaultPrevented || ctrlKey || metaKey || key.length !== 1) return;
      if (belongsElsewhere(key) || document.getSelection()?.isCollapsed === false) return;
      // The composers of hidden chats stay in the page.
      if (input.current?.checkVisibility()) input.current.focus();
    };
    document.addEventListener('keydown', focusInput, { signal: listening.signal });
    return () => listening.abort();
  }, [input, isActive]);
}
