/**
 * Turns structured values into a string or bytes and back, keeping what plain JSON loses, such as
 * repeated and circular references, dates, maps and binary data. `encode` writes a tagged tree and
 * moves buffers and long strings into a side list; `packWithin` joins both as JSON with base64 or,
 * above a limit, as one block of bytes; `unpack` tells the two forms apart by their type. `encode`
 * and `decode` must number objects in the same order, because a repeated object is written as the
 * number of its first occurrence. A separate inbox puts numbered messages back in order.
 */
export interface MessageFormat {
  /** The value as text, or as bytes when that would be long. Throws for what cannot be copied. */
  pack(value: unknown): string | Uint8Array<ArrayBuffer>;
  /**
   * Gives a string whatever the size, with binary data as base64.
   */
  packAsText(value: unknown): string;
  unpack(packed: string | Uint8Array): unknown;
}

/**
 * Writes structured clones as JSON with tags for what JSON lacks. The function also runs inside the
 * windows, which get it as source text: it must not use anything from outside its own body.
 */
export function createMessageFormat(): MessageFormat {
  const LONGEST_TEXT = 64 * 1024;
  // Without `ignoreBOM` the decoder would swallow a leading U+FEFF, and a long string that starts
  // with it would come back shorter.
  const decoder = new TextDecoder('utf-8', { ignoreBOM: true });
  /** Marks an object that stands for something JSON has no form for. */
  const TAG = '$tag';
  // Serves as the list of names that `decodeBinary` accepts and as the source of their
  // constructors.
  const binaryTypes = {
    ArrayBuffer,
    DataView,
    Int8Array,
    Uint8Array,
    Uint8ClampedArray,
    Int16Array,
    Uint16Array,
    Int32Array,
    Uint32Array,
    Float32Array,
    Float64Array,
    BigInt64Array,
    BigUint64Array,
  };

  function isBinaryType(name: string): name is keyof typeof binaryTypes {
    // Own keys only: `constructor` or `toString`, which each object inherits, must not pass as a
    // type.
    return Object.hasOwn(binaryTypes, name);
  }

  function kindOf(value: object): string {
    // `[object Uint8Array]` becomes `Uint8Array`.
    return Object.prototype.toString.call(value).slice(8, -1);
  }

  function fail(): never {
    throw new Error('An object could not be cloned.');
  }

  function encode(root: unknown, binaries: Uint8Array[], longestText: number): unknown {
    const numbers = new Map<object, number>();

    function encodeBinary(value: ArrayBuffer | ArrayBufferView) {
      // A view gives only the bytes it covers, not the whole buffer behind it.
      const bytes = ArrayBuffer.isView(value)
        ? new Uint8Array(value.buffer, value.byteOffset, value.byteLength)
        : new Uint8Array(value);
      // `push` returns the new length, so one less is the index of the part just added.
      return { [TAG]: 'binary', type: kindOf(value), index: binaries.push(bytes) - 1 };
    }

    function encodeObject(value: object): unknown {
      const known = numbers.get(value);
      if (known !== undefined) return { [TAG]: 'again', number: known };
      // Numbered before its members are visited, which is what ends a cycle: for `a.self = a`, the
      // member becomes `again` with number 0. `decode` has to call `note` at the matching points.
      numbers.set(value, numbers.size);
      if (Array.isArray(value)) return value.map(encodeValue);
      if (value instanceof ArrayBuffer || ArrayBuffer.isView(value)) return encodeBinary(value);
      if (value instanceof Date) return { [TAG]: 'date', time: value.getTime() };
      if (value instanceof RegExp) {
        return { [TAG]: 'pattern', source: value.source, flags: value.flags };
      }
      if (value instanceof Map) {
        return { [TAG]: 'map', entries: [...value].map((entry) => entry.map(encodeValue)) };
      }
      if (value instanceof Set) return { [TAG]: 'set', entries: [...value].map(encodeValue) };
      if (value instanceof Error) {
        // Only these three travel. A TypeError comes back as a plain Error that bears the name
        // `TypeError`.
        return { [TAG]: 'error', name: value.name, message: value.message, stack: value.stack };
      }
      // A promise or a WeakMap fails here. An instance of an ordinary class passes and arrives as
      // a plain object with its own enumerable properties.
      if (kindOf(value) !== 'Object') return fail();
      const copy = Object.fromEntries(
        Object.entries(value).map(([key, member]) => [key, encodeValue(member)]),
      );
      // An object with a `$tag` key of its own is wrapped, or `decode` would take its data for a
      // tag.
      return Object.hasOwn(value, TAG) ? { [TAG]: 'object', members: copy } : copy;
    }

    function encodeValue(value: unknown): unknown {
      // Written as JSON, millions of letters would hold the page up.
      if (typeof value === 'string' && value.length > longestText && value.isWellFormed()) {
        // A string with a lone surrogate is not well-formed and stays in the JSON, which escapes
        // it; UTF-8 would replace that character.
        return { [TAG]: 'text', index: binaries.push(new TextEncoder().encode(value)) - 1 };
      }
      if (typeof value === 'object') return value === null ? null : encodeObject(value);
      if (value === undefined) return { [TAG]: 'undefined' };
      if (typeof value === 'bigint') return { [TAG]: 'bigint', digits: String(value) };
      if (typeof value === 'number' && !Number.isFinite(value)) {
        // JSON would write NaN and the infinities as null.
        return { [TAG]: 'number', text: String(value) };
      }
      return typeof value === 'function' || typeof value === 'symbol' ? fail() : value;
    }

    return encodeValue(root);
  }

  function decode(root: unknown, binaries: Uint8Array[]): unknown {
    const objects: unknown[] = [];

    /** Objects are counted in the order in which `encode` met them: a parent before its members. */
    function note<T>(value: T): T {
      objects.push(value);
      return value;
    }

    function decodeMembers(value: Record<string, unknown>) {
      // Noted before its members are decoded, so that a member pointing back to it finds it under
      // its number.
      note(value);
      for (const key of Object.keys(value)) value[key] = decodeValue(value[key]);
      return value;
    }

    function decodeBinary(type: string, index: number) {
      const bytes = binaries[index];
      if (!bytes || !isBinaryType(type)) return fail();
      // Copied because the part may begin anywhere inside the packed message, while a
      // Float64Array, for one, needs an offset that is a multiple of 8. The copy begins at 0.
      const { buffer } = new Uint8Array(bytes);
      if (type === 'ArrayBuffer') return buffer;
      const View: new (buffer: ArrayBuffer) => ArrayBufferView = binaryTypes[type];
      return new View(buffer);
    }

    function decodeTagged(value: Record<string, any>): unknown {
      switch (value[TAG]) {
        case 'again':
          return objects[value['number']];
        case 'undefined':
          return undefined;
        case 'text':
          return decoder.decode(binaries[value['index']]);
        case 'bigint':
          return BigInt(value['digits']);
        case 'number':
          return Number(value['text']);
        case 'date':
          // The time of an invalid date is NaN, which JSON turned into null; it becomes NaN again
          // here.
          return note(new Date(value['time'] ?? Number.NaN));
        case 'pattern':
          return note(new RegExp(value['source'], value['flags']));
        case 'binary':
          return note(decodeBinary(value['type'], value['index']));
        case 'object':
          // Goes past the check for a tag, since the `$tag` among these members is ordinary data.
          return decodeMembers(value['members']);
        case 'map': {
          // Noted while still empty, as an entry may refer to the map itself.
          const map = note(new Map());
          for (const [key, member] of value['entries'])
            map.set(decodeValue(key), decodeValue(member));
          return map;
        }
        case 'set': {
          const set = note(new Set());
          for (const member of value['entries']) set.add(decodeValue(member));
          return set;
        }
        case 'error': {
          const error = note(new Error(value['message']));
          error.name = value['name'];
          if (typeof value['stack'] === 'string') error.stack = value['stack'];
          return error;
        }
        default:
          return fail();
      }
    }

    function decodeValue(value: any): unknown {
      if (typeof value !== 'object' || value === null) return value;
      if (!Array.isArray(value)) {
        return Object.hasOwn(value, TAG) ? decodeTagged(value) : decodeMembers(value);
      }
      note(value);
      for (const [index, member] of value.entries()) value[index] = decodeValue(member);
      return value;
    }

    return decodeValue(root);
  }

  function toBase64(bytes: Uint8Array): string {
    let text = '';
    for (const byte of bytes) text += String.fromCharCode(byte);
    return btoa(text);
  }

  function fromBase64(text: string): Uint8Array {
    return Uint8Array.from(atob(text), (character) => character.charCodeAt(0));
  }

  /** The number of parts, the length of each, the parts: first the text, then the binary data. */
  function join(parts: Uint8Array[]): Uint8Array<ArrayBuffer> {
    // With a text of 10 bytes and one binary of 3, the header takes 4 * 3 = 12 bytes, the parts
    // start at 12 and 22, and the whole is 25 long.
    const start = 4 * (parts.length + 1);
    const whole = new Uint8Array(parts.reduce((length, part) => length + part.length, start));
    const lengths = new DataView(whole.buffer);
    lengths.setUint32(0, parts.length);
    let offset = start;
    for (const [index, part] of parts.entries()) {
      lengths.setUint32(4 * (index + 1), part.length);
      whole.set(part, offset);
      offset += part.length;
    }
    return whole;
  }

  function split(whole: Uint8Array): Uint8Array[] {
    // The offset matters: the bytes may be a view into a larger buffer.
    const lengths = new DataView(whole.buffer, whole.byteOffset, whole.byteLength);
    const count = lengths.getUint32(0);
    let offset = 4 * (count + 1);
    return Array.from({ length: count }, (_, index) => {
      const length = lengths.getUint32(4 * (index + 1));
      offset += length;
      // Shares memory with the whole message instead of copying it.
      return whole.subarray(offset - length, offset);
    });
  }

  // The limit works twice: on each single string inside `encode` and on the sum of all parts here.
  function packWithin(longest: number, value: unknown): string | Uint8Array<ArrayBuffer> {
    const binaries: Uint8Array[] = [];
    const text = JSON.stringify(encode(value, binaries, longest));
    const length = binaries.reduce((sum, binary) => sum + binary.length, text.length);
    // A text of 60,000 characters and a binary of 6,000 bytes make 66,000, above 65,536, so they
    // are joined as bytes. Exactly 65,536 still goes as text.
    if (length > longest) return join([new TextEncoder().encode(text), ...binaries]);
    return JSON.stringify([text, ...binaries.map(toBase64)]);
  }

  return {
    pack: (value) => packWithin(LONGEST_TEXT, value),
    packAsText: (value) => String(packWithin(Infinity, value)),
    unpack(packed) {
      if (typeof packed === 'string') {
        const [text, ...binaries] = JSON.parse(packed);
        return decode(JSON.parse(text), binaries.map(fromBase64));
      }
      const [text, ...binaries] = split(packed);
      return decode(JSON.parse(decoder.decode(text)), binaries);
    },
  };
}

/**
 * Long messages travel by another road than short ones and may be overtaken. Each message has its
 * number, and the inbox hands them on in that order. Runs inside the windows too.
 */
export function createInbox<T>(
  receive: (message: T) => void,
): (number: number, message: T) => void {
  const early = new Map<number, T>();
  // The sender must count from 0 without gaps: a number that never arrives holds back all later
  // messages.
  let next = 0;
  return (number, message) => {
    early.set(number, message);
    // If 1 arrives before 0 it waits; when 0 comes, both are handed on in turn. Undefined stands
    // for a message not yet here, so it cannot be a message itself.
    for (let due = early.get(next); due !== undefined; due = early.get(next)) {
      early.delete(next);
      // Moved on before `receive` runs, so a receiver that throws does not get the same message
      // again.
      next += 1;
      receive(due);
    }
  };
}
