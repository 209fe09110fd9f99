/** All views share these two marks: the style sheet knows them by name. */
const MATCHES = 'ov-find';
const CURRENT = 'ov-find-current';

/** Marks an element in a screen that draws its content bit by bit, until all of it is there. */
export const stillGrowing = { 'data-still-growing': '' };

export function isStillGrowing(container: HTMLElement): boolean {
  return container.querySelector('[data-still-growing]') !== null;
}

/** Marks an element whose pieces, such as the start and the end of a name, are read as one text. */
export const inPieces = { 'data-in-pieces': '' };

const SEARCH_AGAIN_MS = 100;
/** Content that comes into view may turn out higher than it was thought to be. */
const REVEAL_TRIES = 4;

/**
 * Folded text is not there for the reader, nor the copy of a formula for screen readers; text that
 * has only scrolled away is.
 */
const skipped =
  '.search-bar, .search-results, .sr-only, .hidden, .opacity-0, [hidden], .katex-mathml';

function sharedHighlight(name: string): Highlight {
  const known = CSS.highlights.get(name);
  if (known) return known;
  const highlight = new Highlight();
  highlight.priority = name === CURRENT ? 1 : 0;
  CSS.highlights.set(name, highlight);
  return highlight;
}

function termPattern(term: string, isCaseSensitive: boolean): RegExp {
  return new RegExp(term.replace(/[.*+?^${}()|[\]\\]/g, '\\$&'), isCaseSensitive ? 'g' : 'gi');
}

const formatting = 'a, code, del, em, span:not(.katex), strong, .ov-inline-file, .ov-inline-file *';

/** Whether a text goes on in the piece that comes next, as with a word in bold. */
function goesOn(piece: Text, next: Text): boolean {
  // A range would make every later change of the page slower.
  const between: Element[] = [];
  let around = piece.parentElement!;
  for (; !around.contains(next); around = around.parentElement!) between.push(around);
  if (around.closest('[data-in-pieces]')) return true;
  if (!around.closest('.ov-markdown, .katex')?.matches('.ov-markdown')) return false;
  const nodes = document.createTreeWalker(around);
  nodes.currentNode = piece;
  while (nodes.nextNode() !== next) between.push(nodes.currentNode as Element);
  return between.every((element) => element.matches(formatting));
}

function findMatches(container: HTMLElement, pattern: RegExp): StaticRange[] {
  const pieces: Text[] = [];
  const starts: number[] = [];
  let all = '';
  const texts = document.createTreeWalker(container, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const piece = texts.currentNode as Text;
    pieces.push(piece);
    starts.push(all.length);
    all += piece.data;
  }
  const matches: StaticRange[] = [];
  let first = 0;
  for (let found = pattern.exec(all); found; found = pattern.exec(all)) {
    const { index } = found;
    const end = pattern.lastIndex;
    while (starts[first + 1]! <= index) first += 1;
    let last = first;
    while (starts[last + 1]! < end) last += 1;
    const touched = pieces.slice(first, last + 1);
    const isOneText =
      !touched.some((piece) => piece.parentElement?.closest(skipped)) &&
      touched.every((piece, place) => place === 0 || goesOn(touched[place - 1]!, piece));
    if (isOneText) {
      const place = {
        startContainer: pieces[first]!,
        startOffset: index - starts[first]!,
        endContainer: pieces[last]!,
        endOffset: end - starts[last]!,
      };
      matches.push(new StaticRange(place));
    } else {
      // A match that begins within this one may stand in a single text.
      pattern.lastIndex = index + 1;
    }
  }
  return matches;
}

function toRange({ startContainer, startOffset, endContainer, endOffset }: StaticRange): Range {
  const range = new Range();
  range.setStart(startContainer, startOffset);
  range.setEnd(endContainer, endOffset);
  return range;
}

/** The text may have changed since it was searched. */
function isStillThere({ startContainer, startOffset, endContainer, endOffset }: StaticRange) {
  const holds = (node: Node, offset: number) =>
    node.isConnected && offset <= (node.nodeValue?.length ?? 0);
  return holds(startContainer, startOffset) && holds(endContainer, endOffset);
}

function* scrollersOf(node: Node): Generator<Element> {
  for (let element = node.parentElement; element; element = element.parentElement) {
    const { scrollHeight, clientHeight, scrollWidth, clientWidth } = element;
    if (scrollHeight <= clientHeight && scrollWidth <= clientWidth) continue;
    if (/auto|scroll/.test(getComputedStyle(element).overflowY)) yield element;
  }
}

/** Brings the match to the middle of everything that scrolls around it; true when it was there. */
function centre(match: StaticRange): boolean {
  const range = toRange(match);
  let wasCentred = true;
  for (const scroller of scrollersOf(match.startContainer)) {
    const line = range.getClientRects()[0];
    if (!line) return true;
    const view = scroller.getBoundingClientRect();
    // Long lines of code and wide tables run out at the side.
    if (line.left < view.left || line.right > view.right) {
      scroller.scrollLeft += line.left + line.width / 2 - (view.left + view.width / 2);
    }
    const before = scroller.scrollTop;
    scroller.scrollTop += line.top + line.height / 2 - (view.top + view.height / 2);
    if (Math.abs(scroller.scrollTop - before) > 1) wasCentred = false;
  }
  return wasCentred;
}

/** The browser paints the marks over the text: no element changes, and scrolling costs nothing. */
export class SearchHighlighter {
  readonly #container: HTMLElement;
  readonly #onCountChange: (count: number) => void;
  readonly #observer: MutationObserver;
  #term = '';
  #isCaseSensitive = false;
  #matches: readonly StaticRange[] = [];
  #current = -1;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #frame = 0;

  /** `onCountChange` hears of matches that came or went with the content. */
  constructor(container: HTMLElement, onCountChange: (count: number) => void) {
    this.#container = container;
    this.#onCountChange = onCountChange;
    this.#observer = new MutationObserver(() => this.#searchAgainSoon());
    this.#observer.observe(container, { childList: true, characterData: true, subtree: true });
  }

  /** The number of matches; the first is the current one. */
  highlight(term: string, isCaseSensitive: boolean): number {
    this.clearHighlights();
    this.#term = term;
    this.#isCaseSensitive = isCaseSensitive;
    if (!term.trim()) return 0;
    this.#matches = findMatches(this.#container, termPattern(term, isCaseSensitive));
    const highlight = sharedHighlight(MATCHES);
    for (const match of this.#matches) highlight.add(match);
    this.setCurrentMatch(0, false);
    return this.#matches.length;
  }

  /** Counts round: after the last comes the first. */
  setCurrentMatch(index: number, isScrolling = true): void {
    const count = this.#matches.length;
    if (count === 0) return;
    this.#leaveCurrent();
    this.#current = ((index % count) + count) % count;
    const match = this.#matches[this.#current]!;
    sharedHighlight(CURRENT).add(match);
    if (isScrolling) this.#reveal(match, REVEAL_TRIES);
  }

  clearHighlights(): void {
    this.#leaveCurrent();
    const highlight = sharedHighlight(MATCHES);
    for (const match of this.#matches) highlight.delete(match);
    this.#matches = [];
    this.#current = -1;
    this.#term = '';
  }

  destroy(): void {
    clearTimeout(this.#timer);
    this.#observer.disconnect();
    this.clearHighlights();
  }

  #leaveCurrent(): void {
    cancelAnimationFrame(this.#frame);
    const match = this.#matches[this.#current];
    if (match) sharedHighlight(CURRENT).delete(match);
  }

  #reveal(match: StaticRange, tries: number): void {
    if (!isStillThere(match) || centre(match) || tries === 0) return;
    this.#frame = requestAnimationFrame(() => this.#reveal(match, tries - 1));
  }

  #searchAgainSoon(): void {
    if (!this.#term) return;
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => {
      const count = this.#matches.length;
      const current = this.#current;
      const found = this.highlight(this.#term, this.#isCaseSensitive);
      if (found === count) this.setCurrentMatch(current, false);
      else this.#onCountChange(found);
    }, SEARCH_AGAIN_MS);
  }
}
