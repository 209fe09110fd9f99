/** Speech as it is written down: one channel at 16,000 Hz, 16 bits a sample. */
export const SPEECH_RATE = 16_000;

const HEADER_BYTES = 44;
const SAMPLE_BYTES = 2;
const PEAK = 32_767;

/** A file that holds `samples`, of which each is worth −1 to 1. */
export function encodeWav(samples: Float32Array): Uint8Array<ArrayBuffer> {
  const size = samples.length * SAMPLE_BYTES;
  const bytes = new Uint8Array(HEADER_BYTES + size);
  const view = new DataView(bytes.buffer);
  const write = (offset: number, text: string) => bytes.set(new TextEncoder().encode(text), offset);
  write(0, 'RIFF');
  view.setUint32(4, HEADER_BYTES - 8 + size, true);
  write(8, 'WAVEfmt ');
  view.setUint32(16, 16, true);
  view.setUint16(20, 1, true);
  view.setUint16(22, 1, true);
  view.setUint32(24, SPEECH_RATE, true);
  view.setUint32(28, SPEECH_RATE * SAMPLE_BYTES, true);
  view.setUint16(32, SAMPLE_BYTES, true);
  view.setUint16(34, SAMPLE_BYTES * 8, true);
  write(36, 'data');
  view.setUint32(40, size, true);
  // Every computer that this runs on writes numbers as the file wants them.
  const sound = new Int16Array(bytes.buffer, HEADER_BYTES);
  for (let at = 0; at < samples.length; at += 1) {
    sound[at] = Math.round(Math.max(-1, Math.min(1, samples[at]!)) * PEAK);
  }
  return bytes;
}

/** The samples of a file that `encodeWav` has written; nothing for any other. */
export function decodeWav(bytes: Uint8Array): Float32Array | undefined {
  const count = Math.floor((bytes.length - HEADER_BYTES) / SAMPLE_BYTES);
  if (count < 0) return undefined;
  const header = encodeWav(new Float32Array(0));
  // The fields between the sizes: what kind of sound it is.
  const isSpeech = header.subarray(8, 40).every((byte, index) => bytes[index + 8] === byte);
  if (!isSpeech) return undefined;
  const sound = new Uint8Array(bytes.subarray(HEADER_BYTES, HEADER_BYTES + count * SAMPLE_BYTES));
  return Float32Array.from(new Int16Array(sound.buffer), (sample) => sample / PEAK);
}
