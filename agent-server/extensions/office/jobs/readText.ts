const PART_CHARACTERS = 30_000;

/** Each piece is a line or a page. */
async function piecesOf(
  bytes: Uint8Array,
  kind: string,
): Promise<AsyncIterable<string> | string[]> {
  if (kind === 'pdf') return (await import('./pdfPages.ts')).pdfPages(bytes);
  return (await import('./officeLines.ts')).officeLines(bytes, kind);
}

/** A part ends between two pieces, unless one piece alone is longer than a part. */
async function* partsOf(pieces: AsyncIterable<string> | string[]): AsyncGenerator<string> {
  let part = '';
  for await (const piece of pieces) {
    if (part && part.length + piece.length > PART_CHARACTERS) {
      yield part;
      part = '';
    }
    part += `${piece}\n`;
    while (part.length > PART_CHARACTERS + 1) {
      const end = PART_CHARACTERS - (part.codePointAt(PART_CHARACTERS - 1)! > 0xffff ? 1 : 0);
      yield part.slice(0, end);
      part = part.slice(end);
    }
  }
  if (part.trim()) yield part;
}

/** Reads no further than it must to know whether there is more. */
export async function readText(bytes: Uint8Array, kind: string, wanted: number): Promise<string> {
  let [count, found] = [0, ''];
  for await (const part of partsOf(await piecesOf(bytes, kind))) {
    count += 1;
    if (count > wanted) return `${found}\n[There is more: read part ${count}.]`;
    found = part.trimEnd();
  }
  if (count === 0) return 'The file holds no text.';
  if (count < wanted) throw new Error(`The last part is ${count}.`);
  return wanted === 1 ? found : `${found}\n[This is the last part.]`;
}
