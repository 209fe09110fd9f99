/**
 * A few megabytes of a PDF can unpack to many gigabytes, and the library sets no limit. The streams
 * of real files, unpacked, stay far below this one; what goes beyond it ends the reading.
 */
const LARGEST_STREAM = 64 * 1024 * 1024;

globalThis.Uint8Array = new Proxy(Uint8Array, {
  construct(target, [size, ...rest]: [unknown, ...unknown[]]) {
    if (typeof size === 'number' && size > LARGEST_STREAM) {
      throw new RangeError('The PDF unpacks to too much');
    }
    return Reflect.construct(target, [size, ...rest]) as Uint8Array;
  },
});

// Without it the library unpacks by itself, step by step, and meets the limit in time.
Reflect.deleteProperty(globalThis, 'DecompressionStream');
