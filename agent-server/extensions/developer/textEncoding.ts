/** How a file holds its text. */
export interface TextEncoding {
  /** As the model is told. */
  name: string;
  label: string;
  /** The byte order mark, which is no part of the text. */
  mark: Buffer;
  /** Null when a character has no place in it. */
  encode(text: string): Buffer | null;
  /** For an encoding in which bytes of another one can be read. */
  fits?: (text: string, isStart: boolean) => boolean;
}

const utf8 = (text: string) => Buffer.from(text);
const utf16 = (text: string) => Buffer.from(text, 'utf16le');

export const UTF_8: TextEncoding = {
  name: 'UTF-8',
  label: 'utf-8',
  mark: Buffer.of(),
  encode: utf8,
  // These rare letters never come without others of their alphabet: 元 in GBK looks like one.
  fits: (text) => !/[\u0500-\u052f]/.test(text) || /[^\0-\x7f\u0500-\u052f]/.test(text),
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
  {
    name: 'Windows-1252',
    label: 'windows-1252',
    mark: Buffer.of(),
    encode: encodeWestern,
    fits: isWestern,
  },
  { name: 'GBK', label: 'gb18030', mark: Buffer.of(), encode: encodeGbk },
];

export interface DecodedText {
  text: string;
  encoding: TextEncoding;
}

/** Null for what is no text. The mere start of a file may end within a character. */
export function decodeText(bytes: Buffer, { isStart = false } = {}): DecodedText | null {
  for (const encoding of encodings) {
    const { label, mark, fits } = encoding;
    if (!mark.equals(bytes.subarray(0, mark.length))) continue;
    try {
      const decoder = new TextDecoder(label, { fatal: true, ignoreBOM: true });
      const text = decoder.decode(bytes.subarray(mark.length), { stream: isStart });
      if (fits && !fits(text, isStart)) continue;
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

const CAPITAL = 'A-ZÀ-ÖØ-ÞŠŒŽŸ';
const SMALL = 'a-zß-öø-ÿšœž';
const westernWord = new RegExp(`^(?:[${CAPITAL}]?[${SMALL}]+|[${CAPITAL}]+)$`);
/** Two bytes beside Latin letters are rather a Chinese character, as in "U盘" and "T恤". */
const doubtful = new RegExp(`[^A-Za-z]{3}|^[^A-Za-z]{2}|[^A-Za-z]{2}$|[^A-Za-z${SMALL}]{2}`);

/**
 * Nearly all bytes are text in GBK too, but the characters that people write take two above ASCII
 * there. So accents and signs on their own are western, as in "It’s £5" and "25 °C", and otherwise
 * words with accents: "Größe". Dashes, quotes and the euro sign only begin rare characters of GBK.
 */
function isWestern(text: string, isStart = false): boolean {
  // oxlint-disable-next-line no-control-regex -- binary files have them
  if (/[\0-\x08\x0e-\x1f]/.test(text)) return false;
  for (const { 0: word, index } of text.matchAll(/[A-Za-z\x80-\x9f\xa1-\xffŠŒŽŸšœž]+/g)) {
    if (!/[^A-Za-z]{2}/.test(word)) continue;
    const isCut = isStart && index + word.length === text.length;
    if (!isCut && (!westernWord.test(word) || doubtful.test(word))) return false;
  }
  return true;
}

const western = new TextDecoder('windows-1252');

/** Null for what is rather in another encoding. */
export function decodeWestern(bytes: Uint8Array): string | null {
  const text = western.decode(bytes);
  return isWestern(text) ? text : null;
}

/** From 0x80 on; the others have the same number in Latin-1 and Unicode. */
const westernSigns = western.decode(Uint8Array.from({ length: 32 }, (_, index) => 0x80 + index));

/** Null also for what would be read as GBK the next time. */
function encodeWestern(text: string): Buffer | null {
  const codes = Array.from(text, (character) => {
    const place = westernSigns.indexOf(character);
    return place < 0 ? character.charCodeAt(0) : 0x80 + place;
  });
  return isWestern(text) && codes.every((code) => code <= 0xff) ? Buffer.from(codes) : null;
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
