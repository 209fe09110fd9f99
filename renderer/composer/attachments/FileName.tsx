/** The end that tells files apart: the last two letters and the extension. */
const ENDING = /.{0,2}(?:\.[^.]{1,8})?$/u;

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
    const range = document.createRange();
    range.setStart(letters, 0);
    for (let end = 1; end < letters.textContent!.length; end += 1) {
      range.setEnd(letters, end);
      const { width } = range.getBoundingClientRect();
      if (width > free) break;
      gap = free - width;
    }
  }
  ending.style.translate = `${-gap}px`;
}

function followRoom(start: HTMLElement | null) {
  if (!start) return undefined;
  const observer = new ResizeObserver(() => closeGap(start));
  observer.observe(start);
  return () => observer.disconnect();
}

/** A file's name on one line, cut in the middle when there is no room for it. */
export function FileName({ name }: { name: string }) {
  const end = ENDING.exec(name)?.index ?? name.length;
  return (
    <span className="flex min-w-0 whitespace-pre [text-autospace:no-autospace]">
      <span key={name} ref={followRoom} className="truncate">
        {name.slice(0, end)}
      </span>
      <span className="shrink-0">{name.slice(end)}</span>
    </span>
  );
}
