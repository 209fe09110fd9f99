import { fileURLToPath } from 'node:url';
import { isMissing } from '../../config/changeFile.ts';
import { resolvePath } from '../developer/places.ts';
import { readBytes } from '../developer/readBytes.ts';

const ALL_PICTURES_BYTES = 100_000_000;

/** The file that a picture's address means. In Markdown a blank is often written as %20. */
export function picturePath(address: string): string {
  if (address.startsWith('file:')) return fileURLToPath(address);
  if (/^(?:[a-z][a-z\d+.-]+:\/\/|data:)/i.test(address)) {
    throw new Error(
      `${address.slice(0, 80)} is not a file. Save the picture first and give its path.`,
    );
  }
  return address.replaceAll('%20', ' ');
}

export async function readPictures(
  addresses: readonly string[],
  workingDir: string,
): Promise<Map<string, Uint8Array>> {
  const pictures = new Map<string, Uint8Array>();
  let size = 0;
  for (const address of new Set(addresses)) {
    const file = resolvePath(picturePath(address), workingDir);
    const bytes = await readBytes(file).catch((cause: unknown) => {
      throw isMissing(cause) ? new Error(`There is no picture at ${file}.`, { cause }) : cause;
    });
    size += bytes.length;
    if (size > ALL_PICTURES_BYTES) throw new Error('The pictures have over 100 MB together.');
    pictures.set(address, bytes);
  }
  return pictures;
}
