import { isUtf8 } from 'node:buffer';
import { isWestern, western } from './textEncoding.ts';

const LINE_END = 0x0a;

/** How many of the last bytes only begin a character of UTF-8. */
function countUnfinished(bytes: Buffer): number {
  for (let count = 1; count <= Math.min(3, bytes.length); count += 1) {
    const byte = bytes[bytes.length - count] ?? 0;
    if (byte < 0x80) return 0;
    if (byte >= 0xc0) return count < (byte < 0xe0 ? 2 : byte < 0xf0 ? 3 : 4) ? count : 0;
  }
  return 0;
}

const countUnreadable = (text: string) => text.match(/\uFFFD/g)?.length ?? 0;

/** A line of UTF-8 with a character cut in two, as `head -c` leaves it, is in no other encoding. */
function isCutUtf8(text: string): boolean {
  return countUnreadable(text) <= (text.match(/[\u0800-\uFFFC]/g)?.length ?? 0);
}

/**
 * Reads what programs write: UTF-8, and GBK or Windows-1252 in the lines of those that keep to the
 * system's language or show an old file. One command may run all kinds.
 */
export class OutputDecoder {
  /** The first bytes of a character whose others are still to come. */
  #start: Buffer = Buffer.alloc(0);
  readonly #gbk = new TextDecoder('gb18030');
  /** Reads the line that is being written. */
  #decoder: TextDecoder | undefined;
  /** What was read last. */
  #before = '';

  write(chunk: Buffer): string {
    const text = this.#read(Buffer.concat([this.#start, chunk]));
    if (text !== '') this.#before = text;
    return text;
  }

  /** What is left of a character that never came to its end. */
  end(): string {
    return this.#decoder?.decode() ?? this.#start.toString();
  }

  #read(bytes: Buffer): string {
    const end = bytes.length - countUnfinished(bytes);
    if (!this.#decoder && isUtf8(bytes.subarray(0, end))) {
      this.#start = bytes.subarray(end);
      return bytes.toString('utf8', 0, end);
    }
    this.#start = Buffer.alloc(0);
    let text = '';
    for (let from = 0, to = 0; from < bytes.length; from = to) {
      to = bytes.indexOf(LINE_END, from) + 1 || bytes.length;
      text += this.#readLine(bytes.subarray(from, to), from === 0 ? this.#before : '');
    }
    return text;
  }

  #readLine(bytes: Buffer, before: string): string {
    const isWhole = bytes.at(-1) === LINE_END;
    if (!this.#decoder) {
      const end = bytes.length - countUnfinished(bytes);
      const known = bytes.subarray(0, end);
      const start = before.slice(before.lastIndexOf('\n') + 1);
      if (!isUtf8(known) && !isCutUtf8(start + known.toString()))
        this.#decoder = this.#choose(bytes, start, isWhole);
      if (!this.#decoder) {
        this.#start = bytes.subarray(end);
        return known.toString();
      }
    }
    const decoder = this.#decoder;
    if (isWhole) this.#decoder = undefined;
    return decoder.decode(bytes, { stream: !isWhole });
  }

  /** Undefined for UTF-8 after all. */
  #choose(bytes: Buffer, start: string, isWhole: boolean) {
    const unreadable = countUnreadable(this.#gbk.decode(bytes, { stream: !isWhole }));
    if (!isWhole) this.#gbk.decode();
    if (isWestern(bytes, unreadable === 0, start)) return western;
    return unreadable <= 1 ? this.#gbk : undefined;
  }
}
