/**
 * What a message looks like, for another program: without the controls, and each formula once, in
 * the form that other programs read.
 */
export function markupToCopy(element: Element): string {
  const copy = document.createElement('div');
  // The thinking that stands above an answer is no part of it.
  const text = element.querySelector('.agent-message-bubble') ?? element;
  copy.append(...text.cloneNode(true).childNodes);
  for (const file of copy.querySelectorAll('.ov-inline-file')) file.replaceWith(file.textContent);
  const controls = 'button, .ov-code-bar, .katex-html, .katex annotation';
  for (const control of copy.querySelectorAll(controls)) control.remove();
  return copy.innerHTML;
}
