/** Puts a text in place of what is selected, as typing it would, so that it can be undone. */
export function insertText(field: HTMLTextAreaElement, text: string): void {
  field.focus();
  const caret = field.selectionStart + text.length;
  // Plain text would go in line by line, which takes seconds for a long one. A text box knows no
  // markup: what it gets is the text itself.
  const escaped = text.replaceAll('&', '&amp;').replaceAll('<', '&lt;');
  document.execCommand('insertHTML', false, escaped);
  field.setSelectionRange(caret, caret);
  // The caret of a field that gets the focus comes into view.
  field.blur();
  field.focus();
}
