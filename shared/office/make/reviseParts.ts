/*
 * Opens a zip package, rewrites the parts whose paths match, adds further parts and packs it
 * again. Revisions run in order, so a later one gets the text that an earlier one left.
 */
import JSZip from 'jszip';

export type Revision = readonly [path: RegExp, revise: (xml: string, path: string) => string];

/** Puts into a new package what its generator has no option for. */
export async function reviseParts(
  bytes: ArrayBuffer | Uint8Array,
  revisions: readonly Revision[],
  addedParts: Readonly<Record<string, string>> = {},
): Promise<Uint8Array> {
  const zip = await JSZip.loadAsync(bytes);
  // By default JSZip would also add entries for the folders in a path.
  const options = { createFolders: false };
  for (const [paths, revise] of revisions) {
    for (const part of zip.file(paths)) {
      zip.file(part.name, revise(await part.async('string'), part.name), options);
    }
  }
  for (const [path, xml] of Object.entries(addedParts)) zip.file(path, xml, options);
  return zip.generateAsync({ type: 'uint8array', compression: 'DEFLATE' });
}
