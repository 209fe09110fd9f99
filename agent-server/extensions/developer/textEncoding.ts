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
  fits?: (text: string, bytes: Buffer) => boolean;
}

/** From 0x80 on; the others have the same number in Latin-1 and Unicode. */
const westernSigns = new TextDecoder('windows-1252').decode(
  Uint8Array.from({ length: 32 }, (_, index) => 0x80 + index),
);

/** The platform's own takes four times as long for a line. */
export const western = {
  decode: (bytes: Buffer = Buffer.of()): string =>
    bytes
      .toString('latin1')
      .replace(/[\x80-\x9f]/g, (sign) => westernSigns.charAt(sign.charCodeAt(0) - 0x80)),
};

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
    name: 'GBK',
    label: 'gb18030',
    mark: Buffer.of(),
    encode: encodeGbk,
    fits: (_, bytes) => !hasWesternWords(western.decode(bytes)),
  },
  {
    name: 'Windows-1252',
    label: 'windows-1252',
    mark: Buffer.of(),
    encode: encodeWestern,
    fits: hasWesternSigns,
  },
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
      if (fits && !fits(text, bytes)) continue;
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
/** What is no word, but would be as strange in GBK: "don’t", "l’été", "¿Qué", "5 µm", "« a »", "één". */
const plainlyWestern =
  /(?<=[A-Za-z])’(?=[A-Za-z]|[éèêâîô][a-z])|^[¿¡](?=[A-Z][a-z])|^[°µ](?=[A-Za-z]$)|^€$|«\xa0|\xa0»|éé(?=n$)|(?<=[a-z])ää/g;

const isWestern = (word: string) =>
  word
    .replace(plainlyWestern, ' ')
    .split(' ')
    .every((part) => /^[A-Za-z]*$/.test(part) || (westernWord.test(part) && !doubtful.test(part)));

/** Windows-1252 leaves five places free. */
// oxlint-disable-next-line no-control-regex -- they tell binary files
const isBinary = (text: string) => /[\0-\x08\x0e-\x1f\x81\x8d\x8f\x90\x9d]/.test(text);

/** Without one, what looks like "ég" is rather 間 than a word. */
const plainWord =
  /[A-Za-z]{2}[^\0-\x7f]|[^\0-\x7f][A-Za-z]{2}|(?<![^\0-\x7f])[A-Za-z][^\0-\x7f][A-Za-z]|éé|[°µ€]/;

/** Nearly all bytes are text in GBK too, so only words with accents in them count: "Größe". */
export function hasWesternWords(text: string): boolean {
  // The first look is enough for most Chinese texts.
  if (/[^\0-\x7f]{6}/.test(text) || !plainWord.test(text) || isBinary(text)) return false;
  for (const [word] of text.matchAll(/[A-Za-z\x80-\uffff]+/g)) if (!isWestern(word)) return false;
  return true;
}

/** For what GBK cannot be. Letters of other alphabets would stand in a row. */
export function hasWesternSigns(text: string): boolean {
  const count = (signs: RegExp) => text.match(signs)?.join('').length ?? 0;
  return !isBinary(text) && count(/[^\0-\x7f\xa0]{4,}/g) * 2 <= count(/[^\0-\x7f\xa0]/g);
}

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
