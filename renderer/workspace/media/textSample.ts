const TEXT_BYTES = 256 * 1024;
const DUMP_BYTES = 1024;
const BYTES_PER_LINE = 16;

function decode(bytes: Uint8Array, isCut: boolean): string | undefined {
  try {
    // As a stream, a character that the cut went through is no error.
    const text = new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: isCut });
    return text.includes('\0') ? undefined : text;
  } catch {
    return undefined;
  }
}

function dump(bytes: Uint8Array): string {
  return Array.from(bytes, (byte, index) => {
    const lineBreak = index > 0 && index % BYTES_PER_LINE === 0 ? '\n' : '';
    return lineBreak + byte.toString(16).padStart(2, '0');
  }).join(' ');
}

/** The beginning of a file: as text if it is one, else in hexadecimal digits. */
export async function readTextSample(file: Blob) {
  const isCut = file.size > TEXT_BYTES;
  const bytes = new Uint8Array(await file.slice(0, TEXT_BYTES).arrayBuffer());
  const text = decode(bytes, isCut);
  if (text !== undefined) return { label: isCut ? '文本预览 · 前 256 KB' : '文本预览', text };
  const shown = bytes.subarray(0, DUMP_BYTES);
  return { label: `二进制预览 · 前 ${shown.length} 字节`, text: dump(shown) };
}
