import { isUtf8 } from 'node:buffer';

export interface TextEncoding {
  /** The model reads this name. */
  name: string;
  label: string;
  /** The byte order mark, which is no part of the text. */
  mark: Buffer;
  /** Null when a character has no place in it. */
  encode(text: string): Buffer | null;
  /** Tells apart encodings that can read each other's bytes. */
  fits?: (bytes: Buffer, text: string) => boolean;
  /** Some bytes cannot be read. To keep them, `encode` takes a character for each byte. */
  isDamaged?: boolean;
}

export const western = new TextDecoder('windows-1252');

const utf8 = (text: string) => Buffer.from(text);
const utf16 = (text: string) => Buffer.from(text, 'utf16le');

export const UTF_8: TextEncoding = {
  name: 'UTF-8',
  label: 'utf-8',
  mark: Buffer.of(),
  encode: utf8,
  // These rare letters never come without others of their alphabet: 元 in GBK looks like one.
  fits: (_, text) => !/[\u0500-\u052f]/.test(text) || /[^\0-\x7f\u0500-\u052f]/.test(text),
};

/** Programs on Windows write and know only the first of these euro signs. */
const GBK_EURO = 0x80;
const GB18030_EURO = 0xa2e3;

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
  // A log may be cut within a character, or have a line in another encoding.
  {
    label: 'utf-8',
    mark: Buffer.of(),
    name: 'UTF-8, unreadable where � stands',
    isDamaged: true,
    encode: (text) => Buffer.from(text, 'latin1'),
  },
  {
    name: 'GBK',
    label: 'gb18030',
    mark: Buffer.of(),
    encode: (text) => encodeGbk(text, GBK_EURO),
    fits: (bytes) => !isWestern(bytes, true) && !bytes.includes('\xa2\xe3', 0, 'latin1'),
  },
  {
    name: 'GB18030',
    label: 'gb18030',
    mark: Buffer.of(),
    encode: (text) => encodeGbk(text, GB18030_EURO),
    fits: (bytes) => !isWestern(bytes, true),
  },
  {
    name: 'Windows-1252',
    label: 'windows-1252',
    mark: Buffer.of(),
    encode: encodeWestern,
    fits: (bytes) => isWestern(bytes, false),
  },
];

export interface DecodedText {
  text: string;
  encoding: TextEncoding;
}

/** Null for what is no text. The mere start of a file may end within a character. */
export function decodeText(bytes: Buffer, { isStart = false } = {}): DecodedText | null {
  for (const encoding of encodings) {
    const { label, mark, fits, isDamaged = false } = encoding;
    if (!mark.equals(bytes.subarray(0, mark.length))) continue;
    if (isDamaged && !isDamagedUtf8(bytes)) continue;
    try {
      const decoder = new TextDecoder(label, { fatal: !isDamaged, ignoreBOM: true });
      const text = decoder.decode(bytes.subarray(mark.length), { stream: isStart });
      if (fits && !fits(bytes, text)) continue;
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

/** So many letters tell one encoding from another, and large files are searched often. */
const ENOUGH_LETTERS = 500;

/** Text in another encoding has hardly any letters whose bytes UTF-8 can read. */
function isDamagedUtf8(bytes: Buffer): boolean {
  let [readable, unreadable] = [0, 0];
  for (let at = 0; at < bytes.length && readable + unreadable < ENOUGH_LETTERS; at += 1) {
    const first = bytes[at] ?? 0;
    if (first < 0x80) continue;
    const following = first < 0xc2 ? 0 : first < 0xe0 ? 1 : first < 0xf0 ? 2 : 3;
    const end = at + following;
    while (at < end && (bytes[at + 1] ?? 0) >> 6 === 2) at += 1;
    if (following > 0 && at === end) readable += 1;
    else unreadable += 1;
  }
  return readable > 3 * Math.max(unreadable, 1) && !isUtf8(bytes);
}

/** Windows-1252 leaves five places free, and the colours of a terminal begin with \x1b. */
// oxlint-disable-next-line no-control-regex -- they tell binary files
const BINARY = /[\0-\x08\x0e-\x1a\x1c-\x1f\x81\x8d\x8f\x90\x9d]/;
/**
 * A common character or sign of Chinese: a pair of bytes, with whole pairs before it in its row.
 * "DESCRIÇÃO" and "¡Último" would have one too.
 */
const COMMON_CHINESE =
  /(?<![\x80-\xff])(?:[\x80-\xff]{2})*?(?!Ç[ÃÕ][OE]|¡[À-Ý][a-z])[\xa1-\xa6\xa8\xa9\xb0-\xd7][\xa1-\xfe]/;
/** Without one of these, "ég" is rather 間. */
const westernWords = [
  /[A-Za-z]{2}[\x80-\xff](?:[^\x80-\xff]|[ÃÕß-ÿ][A-Za-z])/, // "don’t", "Größe"
  /(?<![\x80-\xff])[\x80-\xbf]?[\x80-\xff][A-Za-z]{2}/, // "Über", "“Über”"
  /(?<![\x80-\xff])[A-Za-z][\x80-\xff][A-Za-z]/, // "für"
  /(?<![\x80-\xff])[A-Za-z][ß-ÿ]{2}[a-z]{2}/, // "Rößler"
  /(?<![\x80-\xff])(?:[\x80-\xff]{2})*?[\xaa-\xaf\xf8-\xfe][\xa1-\xfe]/, // "Süß" (free in GBK)
  /(?<![\x80-\xff])(?:[°µ\x80][^]|éé)/, // "25 °C", "één"
];

/** `isGbk`: the bytes can be read as GBK, as nearly all western text can. */
export function isWestern(bytes: Buffer, isGbk: boolean, before = ''): boolean {
  const codes = before + bytes.toString('latin1');
  if (BINARY.test(codes)) return false;
  if (isGbk) return !COMMON_CHINESE.test(codes) && westernWords.some((word) => word.test(codes));
  const count = (signs: RegExp) => codes.match(signs)?.join('').length ?? 0;
  // Letters of another alphabet would stand in a row.
  return count(/[\x80-\x9f\xa1-\xff]{4,}/g) * 2 <= count(/[\x80-\x9f\xa1-\xff]/g);
}

/** From 0x80 on; the others have the same number in Latin-1 and Unicode. */
const westernSigns = western.decode(Uint8Array.from({ length: 32 }, (_, index) => 0x80 + index));

/** Null also for what would be read as GBK the next time. */
function encodeWestern(text: string): Buffer | null {
  const codes = text.replace(/[^\0-\x7f\xa0-\xff]/g, (sign) =>
    String.fromCharCode(0x80 + westernSigns.indexOf(sign)),
  );
  const bytes = Buffer.from(codes, 'latin1');
  return decodeText(bytes)?.text === text ? bytes : null;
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

function encodeGbk(text: string, euroSign: number): Buffer | null {
  gbkCodes ??= listGbkCodes();
  gbkCodes.set('€', euroSign);
  const bytes = Buffer.alloc(text.length * 2);
  let length = 0;
  for (const character of text) {
    const code = character < '\x80' ? character.charCodeAt(0) : gbkCodes.get(character);
    if (code === undefined) return null;
    length = bytes.writeUIntBE(code, length, code <= 0x80 ? 1 : 2);
  }
  return bytes.subarray(0, length);
}
