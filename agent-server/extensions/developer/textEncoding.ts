/** How a file holds its text. */
export interface TextEncoding {
  /** As the model is told. */
  name: string;
  label: string;
  /** The byte order mark, which is no part of the text. */
  mark: Buffer;
  /** Null when a character has no place in it. */
  encode(text: string): Buffer | null;
}

const utf8 = (text: string) => Buffer.from(text);
const utf16 = (text: string) => Buffer.from(text, 'utf16le');

export const UTF_8: TextEncoding = {
  name: 'UTF-8',
  label: 'utf-8',
  mark: Buffer.of(),
  encode: utf8,
};

/** The first that fits counts. */
const encodings: readonly TextEncoding[] = [
  { name: 'UTF-8 with BOM', label: 'utf-8', mark: Buffer.of(0xef, 0xbb, 0xbf), encode: utf8 },
  { name: 'UTF-16 LE', label: 'utf-16le', mark: Buffer.of(0xff, 0xfe), encode: utf16 },
  {
    name: 'UTF-16 BE',
    label: 'utf-16be',
    mark: Buffer.of(0xfe, 0xff),
    encode: (text) => utf16(text).swap16(),
  },
  UTF_8,
  { name: 'GBK', label: 'gb18030', mark: Buffer.of(), encode: encodeGbk },
];

export interface DecodedText {
  text: string;
  encoding: TextEncoding;
}

/** Null for what is no text. The mere start of a file may end within a character. */
export function decodeText(bytes: Buffer, { isStart = false } = {}): DecodedText | null {
  for (const encoding of encodings) {
    const { label, mark } = encoding;
    if (!mark.equals(bytes.subarray(0, mark.length))) continue;
    try {
      const decoder = new TextDecoder(label, { fatal: true, ignoreBOM: true });
      const text = decoder.decode(bytes.subarray(mark.length), { stream: isStart });
      return text.includes('\0') ? null : { text, encoding };
    } catch {
      // The next one may fit.
    }
  }
  return null;
}

export function encodeText(text: string, encoding: TextEncoding): Buffer | null {
  const { mark } = encoding;
  const bytes = encoding.encode(mark.length > 0 ? text.replace(/^\uFEFF/, '') : text);
  return bytes && Buffer.concat([mark, bytes]);
}

let gbkCodes: Map<string, number> | undefined;

/** The platform only reads GBK, so the way back is learnt from reading every pair of bytes. */
function listGbkCodes(): Map<string, number> {
  const decoder = new TextDecoder('gb18030');
  const codes = new Map<string, number>();
  for (let lead = 0x81; lead <= 0xfe; lead += 1) {
    for (let trail = 0x40; trail <= 0xfe; trail += 1) {
      const character = decoder.decode(Uint8Array.of(lead, trail));
      if (character.includes('\uFFFD') || codes.has(character)) continue;
      codes.set(character, lead * 256 + trail);
    }
  }
  return codes;
}

function encodeGbk(text: string): Buffer | null {
  gbkCodes ??= listGbkCodes();
  const bytes = Buffer.alloc(text.length * 2);
  let length = 0;
  for (const character of text) {
    const code = character < '\x80' ? character.charCodeAt(0) : gbkCodes.get(character);
    if (code === undefined) return null;
    length = bytes.writeUIntBE(code, length, code < 0x80 ? 1 : 2);
  }
  return bytes.subarray(0, length);
}
