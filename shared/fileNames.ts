const NAME_LENGTH = 60;
/** Windows keeps these names for devices, with any ending. */
const DEVICE = /^(?:con|prn|aux|nul|com\d|lpt\d)(?:\.|$)/i;

export function isDeviceName(name: string): boolean {
  return DEVICE.test(name);
}

/** A part of a file name, in the letters of any script; `otherwise` when `text` has none. */
export function fileNameOf(text: string, otherwise: string): string {
  const words = text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
  const name = Array.from(words.join('-')).slice(0, NAME_LENGTH).join('');
  return name && !isDeviceName(name) ? name : otherwise;
}
