import { isUtf8 } from 'node:buffer';
import { decodeWestern } from './textEncoding.ts';

const LINE_END = 0x0a;

/** For whole lines: to make one for each would take most of the time. */
const gbkLines = new TextDecoder('gb18030');

/** How many of the last bytes only begin a character of UTF-8. */
function countUnfinished(bytes: Buffer): number {
  for (let count = 1; count <= Math.min(3, bytes.length); count += 1) {
    const byte = bytes[bytes.length - count] ?? 0;
    if (byte >= 0xc0) return count < (byte < 0xe0 ? 2 : byte < 0xf0 ? 3 : 4) ? count : 0;
  }
  return 0;
}

const countUnreadable = (text: string) => text.match(/\uFFFD/g)?.length ?? 0;

/** A line of UTF-8 with a character cut in two, as `head -c` leaves it, is none of GBK. */
function isGbk(line: Buffer, before: string): boolean {
  const text = before.slice(before.lastIndexOf('\n') + 1) + line.toString();
  const readable = text.match(/[\u0800-\uFFFC]/g)?.length ?? 0;
  if (countUnreadable(text) <= readable) return false;
  // Its last character may not be complete yet.
  return countUnreadable(gbkLines.decode(line)) <= 1;
}

/**
 * Reads what programs write: UTF-8, and in the lines of those that keep to the system's language,
 * or that show an older file, GBK or Windows-1252. One command may run all kinds.
 */
export class OutputDecoder {
  /** Of a character whose other bytes are still to come. */
  #start: Buffer = Buffer.alloc(0);
  /** Reads the line that is being written. */
  #gbk: TextDecoder | undefined;
  /** What was read last. */
  #before = '';

  write(chunk: Buffer): string {
    const text = this.#read(Buffer.concat([this.#start, chunk]));
    if (text !== '') this.#before = text;
    return text;
  }

  /** What is left of a character that never came to its end. */
  end(): string {
    return this.#gbk?.decode() ?? this.#start.toString();
  }

  #read(bytes: Buffer): string {
    const end = bytes.length - countUnfinished(bytes);
    if (!this.#gbk && isUtf8(bytes.subarray(0, end))) {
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
    if (!this.#gbk) {
      const end = bytes.length - countUnfinished(bytes);
      const known = bytes.subarray(0, end);
      if (isWhole && /^$|\n$/.test(before) && !isUtf8(known)) {
        const western = decodeWestern(known);
        if (western !== null) return western;
      }
      if (isUtf8(known) || !isGbk(known, before)) {
        this.#start = bytes.subarray(end);
        return known.toString();
      }
      if (isWhole) return gbkLines.decode(bytes);
    }
    const decoder = (this.#gbk ??= new TextDecoder('gb18030'));
    if (isWhole) this.#gbk = undefined;
    return decoder.decode(bytes, { stream: !isWhole });
  }
}
