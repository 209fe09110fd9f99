const canvas = document.createElement('canvas').getContext('2d');

/** A cut leaves up to a letter's room empty behind its ellipsis: the ending moves up to it. */
function closeGap(start: HTMLElement): void {
  const ending = start.nextElementSibling as HTMLElement;
  const letters = start.firstChild;
  const room = start.getBoundingClientRect().width;
  let gap = 0;
  if (canvas && letters && start.scrollWidth > start.clientWidth) {
    canvas.font = getComputedStyle(start).font;
    const free = room - canvas.measureText('…').width;
    gap = free;
    const range = document.createRange();
    range.setStart(letters, 0);
    for (let end = 1; end < letters.textContent!.length; end += 1) {
      range.setEnd(letters, end);
      const { width } = range.getBoundingClientRect();
      if (width > free) break;
      gap = free - width;
    }
  }
  // Most names fit. To write there all the same would have each row of a long list styled anew.
  if (gap > 0 || ending.style.translate) ending.style.translate = gap > 0 ? `${-gap}px` : '';
}

/** Follows the room that the start of a file's name has, until `gone`. */
export function keepGapClosed(start: HTMLElement, gone: AbortSignal): void {
  if (gone.aborted) return;
  const observer = new ResizeObserver(() => closeGap(start));
  observer.observe(start);
  gone.addEventListener('abort', () => observer.disconnect());
}
