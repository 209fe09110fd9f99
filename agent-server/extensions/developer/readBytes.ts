import { readFile, stat } from 'node:fs/promises';

export const READ_LIMIT_BYTES = 20_000_000;

export async function readBytes(file: string, limitBytes = READ_LIMIT_BYTES): Promise<Buffer> {
  const found = await stat(file);
  // Reading a pipe or a device might never end.
  if (!found.isFile()) throw new Error(`${file} is not a file.`);
  if (found.size > limitBytes) {
    throw new Error(`${file} is too large (${found.size} bytes); use the shell to look into it.`);
  }
  return readFile(file);
}
