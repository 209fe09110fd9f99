import { inPieces } from '../find/searchHighlighter.ts';

/**
 * Cut text of which no letter has room. A browser shows the first one all the same and leaves the
 * ellipsis out, so that another name stands there: what it shows is a character without a width.
 */
export const withEllipsis = String.raw`overflow-hidden text-ellipsis before:content-['\200b']`;

/** The end that tells files apart: the last two letters and the extension. */
const ENDING = /.{0,2}(?:\.[^.]{1,8})?$/u;

function followRoom(start: HTMLElement | null) {
  if (!start) return undefined;
  const gone = new AbortController();
  void import('./closeGap.ts').then(({ keepGapClosed }) => keepGapClosed(start, gone.signal));
  return () => gone.abort();
}

/** A file's name on one line, cut in the middle when there is no room for it. */
export function FileName({ name }: { name: string }) {
  const end = ENDING.exec(name)?.index ?? name.length;
  return (
    <span {...inPieces} className="flex min-w-0 whitespace-pre [text-autospace:no-autospace]">
      <span key={name} ref={followRoom} className={withEllipsis}>
        {name.slice(0, end)}
      </span>
      <span className="shrink-0">{name.slice(end)}</span>
    </span>
  );
}
