import type { WordToken } from './markdownTokens.ts';
import type { TEXT_WIDTH } from './wordStyles.ts';
import { needsLandscape } from './wordTable.ts';

type Orientation = keyof typeof TEXT_WIDTH;

/** A longer text between a wide table and the next heading returns to upright pages. */
const LONGEST_NOTE = 300;

/** How many of the tokens from `start` on are a note to what stands before them. */
function countNotes(tokens: readonly WordToken[], start: number): number {
  const rest = tokens.slice(start);
  const end = rest.findIndex(({ type }) => ['heading', 'table', 'pageBreak'].includes(type));
  const notes = end < 0 ? rest : rest.slice(0, end);
  return notes.reduce((sum, { raw }) => sum + raw.length, 0) <= LONGEST_NOTE ? notes.length : 0;
}

/** A wide table takes its heading, its introduction and its notes along to a page on its side. */
function findOrientations(tokens: readonly WordToken[]): Orientation[] {
  const found = tokens.map((): Orientation => 'portrait');
  for (const [index, token] of tokens.entries()) {
    if (token.type !== 'table' || !needsLandscape(token)) continue;
    let at = index - 1;
    if (tokens[at]?.type === 'paragraph' && tokens[at - 1]?.type === 'heading') at -= 1;
    while (tokens[at]?.type === 'heading') at -= 1;
    found.fill('landscape', at + 1, index + 1 + countNotes(tokens, index + 1));
  }
  return found;
}

/** Neighbours that stand on pages of the same orientation; at least one part, if an empty one. */
export function splitByPages(tokens: readonly WordToken[]) {
  const orientations = findOrientations(tokens);
  const parts: { orientation: Orientation; tokens: WordToken[] }[] = [];
  // At an end of a part, or before another one, a page break would leave a page empty.
  let pageBreak: WordToken | undefined;
  for (const [index, token] of tokens.entries()) {
    if (token.type === 'pageBreak') {
      pageBreak = token;
      continue;
    }
    const orientation = orientations[index]!;
    if (parts.at(-1)?.orientation !== orientation) parts.push({ orientation, tokens: [] });
    else if (pageBreak) parts.at(-1)!.tokens.push(pageBreak);
    pageBreak = undefined;
    parts.at(-1)!.tokens.push(token);
  }
  if (parts.length === 0) parts.push({ orientation: 'portrait', tokens: [] });
  return parts;
}
