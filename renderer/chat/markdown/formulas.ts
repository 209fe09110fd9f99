import type { KatexOptions } from 'katex';

type Render = (tex: string, element: HTMLElement, options: KatexOptions) => void;

interface Formula {
  readonly element: HTMLElement;
  readonly tex: string;
  readonly display: boolean;
}

/** Typesetting takes at most so much of one frame. */
const BUDGET_MS = 6;
const MAX_KEPT = 500;
/** Elements inside each other. Laying out some 700 ends the whole window. */
const MAX_DEPTH = 400;
/** How many signs macros may add to a formula beyond ten times its length. */
const MAX_GROWTH = 1_000;
/** A macro that passes on much text takes long without adding any. */
const MAX_READING_MS = 500;

const options: KatexOptions = {
  throwOnError: false,
  strict: false,
  errorColor: 'var(--color-text-danger)',
  /** In em: a rule or a gap cannot be as large as it likes. */
  maxSize: 50,
};

const kept = new Map<string, DocumentFragment>();
const waiting = new Set<Formula>();
let render: Render | undefined;
let isLoading = false;
let spent = 0;
let frame: number | undefined;

/** The library is large: it comes with the first formula. */
async function load(): Promise<void> {
  if (isLoading) return;
  isLoading = true;
  try {
    const [{ default: katex }] = await Promise.all([
      import('katex'),
      import('katex/dist/katex.min.css'),
    ]);
    render = katex.render;
    workOff();
  } catch (error) {
    // The formulas stay readable as they were written.
    console.error('Failed to load the formula typesetter:', error);
  }
}

/**
 * Where the typesetter keeps a formula's macros. It looks here for each sign that it reads, also for
 * those that macros make: a short formula could make millions of them.
 */
function limitedMacros(tex: string): Record<string, string> {
  let left = MAX_GROWTH + 10 * tex.length;
  const end = performance.now() + MAX_READING_MS;
  return new Proxy(
    {},
    {
      get(macros, name) {
        const macro: unknown = Reflect.get(macros, name);
        left -= 1;
        const isTooMuch = left < 0 || (macro !== undefined && performance.now() > end);
        if (isTooMuch) throw new Error('Its macros make too much');
        return macro;
      },
    },
  );
}

/** Level by level: a function that calls itself for each would itself run out of room. */
function isTooDeep(box: Element): boolean {
  let level = [...box.children];
  for (let depth = 0; level.length > 0; depth++) {
    if (depth === MAX_DEPTH) return true;
    level = level.flatMap((element) => [...element.children]);
  }
  return false;
}

function draw(formula: Formula, typeset: Render): void {
  const { element, tex, display } = formula;
  const key = `${display}${tex}`;
  let drawn = kept.get(key);
  if (!drawn) {
    const start = performance.now();
    const box = document.createElement('span');
    try {
      typeset(tex, box, { ...options, displayMode: display, macros: limitedMacros(tex) });
      if (isTooDeep(box)) box.textContent = tex;
    } catch (error) {
      // The library answers only for faults of TeX, not for a formula that is too deep for it.
      console.error('Failed to typeset a formula:', error);
      box.textContent = tex;
    }
    drawn = document.createDocumentFragment();
    drawn.append(...box.childNodes);
    kept.set(key, drawn);
    const [oldest] = kept.keys();
    if (kept.size > MAX_KEPT && oldest !== undefined) kept.delete(oldest);
    spent += performance.now() - start;
  }
  element.replaceChildren(drawn.cloneNode(true));
}

function workOff(): void {
  for (const formula of waiting) {
    if (!render || spent > BUDGET_MS) break;
    waiting.delete(formula);
    draw(formula, render);
  }
  frame ??= requestAnimationFrame(() => {
    frame = undefined;
    spent = 0;
    if (render && waiting.size > 0) workOff();
  });
}

/** Shows a formula as text, and typeset as soon as there is time. Returns what gives it up. */
export function typeset(element: HTMLElement, tex: string, display: boolean): () => void {
  const formula = { element, tex, display };
  element.textContent = tex;
  waiting.add(formula);
  if (render) workOff();
  else void load();
  return () => void waiting.delete(formula);
}
