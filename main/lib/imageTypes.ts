const types = [
  { mark: 'ffd8ff', type: 'image/jpeg' },
  { mark: '89504e470d0a1a0a', type: 'image/png' },
] as const;

/** By how the file begins; undefined for all but JPEG and PNG. */
export function imageTypeOf(bytes: Buffer): 'image/jpeg' | 'image/png' | undefined {
  const head = bytes.toString('hex', 0, 8);
  return types.find(({ mark }) => head.startsWith(mark))?.type;
}
