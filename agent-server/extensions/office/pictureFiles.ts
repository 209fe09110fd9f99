import { fileURLToPath } from 'node:url';
import { readSources } from './officeFiles.ts';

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
  const files = await readSources(addresses.map(picturePath), workingDir);
  return new Map(addresses.map((address) => [address, files.get(picturePath(address))!]));
}
