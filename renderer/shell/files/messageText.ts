/**
 * The text of a drawn message as it reads, with each formula as it was written. A browser leaves out
 * what it has not laid out, so of a long message most would be missing: a copy is laid out whole.
 */
export function readMessageText(message: Element): string {
  const copy = document.createElement('div');
  copy.append(...message.cloneNode(true).childNodes);
  for (const formula of copy.querySelectorAll('.katex')) {
    formula.replaceWith(formula.querySelector('annotation')?.textContent ?? '');
  }
  for (const bar of copy.querySelectorAll('.ov-code-bar')) bar.remove();
  for (const part of copy.querySelectorAll<HTMLElement>('*')) {
    part.style.contentVisibility = 'visible';
  }
  copy.style.position = 'fixed';
  document.body.append(copy);
  const text = copy.innerText.trim();
  copy.remove();
  return text;
}
