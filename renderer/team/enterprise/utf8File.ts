import { readBytes, UNKNOWN_ENCODING } from '../../composer/reading/documentText.ts';

const LARGEST_TEXT_FILE_BYTES = 256_000;

interface Refusals {
  tooLarge: string;
  wrongEncoding: string;
}

/** Fails with `refusal` when some bytes are no UTF-8. */
export function decodeUtf8(bytes: Uint8Array<ArrayBuffer>, refusal = UNKNOWN_ENCODING): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    throw new Error(refusal);
  }
}

/** The text of a file in UTF-8. Fails with one of the given texts. */
export async function readUtf8File(file: File, refusals: Refusals): Promise<string> {
  if (file.size > LARGEST_TEXT_FILE_BYTES) throw new Error(refusals.tooLarge);
  return decodeUtf8(await readBytes(file), refusals.wrongEncoding);
}

/** The name without its last ending. */
export const fileTitle = (name: string): string => name.replace(/(?<=.)\.[^.]*$/, '');
