/** A piece has whole lines where there are any. */
const PIECE = /[^]{1,3000}(?:\n|$)|[^]{1,3000}/gu;

/**
 * A long text in parts, to be drawn as blocks of which a browser lays out those on the screen. To
 * break one line of a hundred thousand characters would hold up the window for minutes.
 */
export const textPieces = (text: string): readonly string[] => text.match(PIECE) ?? [];
