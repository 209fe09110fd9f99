import type JSZip from 'jszip';

declare module 'jszip' {
  interface JSZipObject {
    /** Documented, but missing in the library's types. */
    internalStream(type: 'uint8array'): JSZip.JSZipStreamHelper<Uint8Array>;
  }
}

/**
 * An entry's content in pieces, or null once the budget is used up. It is counted while it is
 * inflated, because the sizes that an archive declares may be lies.
 */
export function unpackEntry(
  entry: JSZip.JSZipObject,
  budget: { bytes: number },
): Promise<Uint8Array[] | null> {
  const { promise, resolve, reject } = Promise.withResolvers<Uint8Array[] | null>();
  const pieces: Uint8Array[] = [];
  const stream = entry.internalStream('uint8array');
  stream
    .on('data', (piece) => {
      budget.bytes -= piece.length;
      if (budget.bytes >= 0) return void pieces.push(piece);
      stream.pause();
      resolve(null);
    })
    .on('error', reject)
    .on('end', () => resolve(pieces))
    .resume();
  return promise;
}
