/**
 * What a message looks like, for another program: without the controls, and each formula once, in
 * the form that other programs read.
 */
export function markupToCopy(element: Element): string {
  const copy = document.createElement('div');
  // Only the answer of a whole turn is copied. It stands last.
  const text = [...element.querySelectorAll('.agent-message-bubble')].at(-1) ?? element;
  copy.append(...text.cloneNode(true).childNodes);
  for (const file of copy.querySelectorAll('.ov-inline-file')) file.replaceWith(file.textContent);
  const controls = 'button, .ov-code-bar, .katex-html, .katex annotation';
  for (const control of copy.querySelectorAll(controls)) control.remove();
  return copy.innerHTML;
}
