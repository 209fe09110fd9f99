import type { Double, ServiceRequest } from './contract.ts';

interface Sound {
  rate: number;
  samples: Float32Array;
}

const WINDOW_MS = 20;
/** Speech differs most at these frequencies, in Hz. */
const BANDS = [250, 400, 600, 850, 1_150, 1_500, 2_000, 2_600, 3_300];
/** How alike two recordings of the same words are at least; others stay below 0.5. */
const SAME_WORDS = 0.6;
/** How much later a recording may begin. */
const MAX_SHIFT = 10;

function readSound(wav: Buffer): Sound {
  const isPlain =
    wav.toString('latin1', 8, 16) === 'WAVEfmt ' &&
    wav.readUInt16LE(20) === 1 &&
    wav.readUInt16LE(22) === 1 &&
    wav.readUInt16LE(34) === 16;
  if (!isPlain) throw new Error('No plain sound file of one channel with 16 bits');
  const start = wav.indexOf('data') + 8;
  const count = Math.floor((wav.length - start) / 2);
  const samples = Float32Array.from({ length: count }, (_, at) => wav.readInt16LE(start + at * 2));
  return { rate: wav.readUInt32LE(24), samples };
}

/** How loud each band is in each window, as it sounds to an ear. */
function listen({ rate, samples }: Sound): number[][] {
  const length = Math.round((rate * WINDOW_MS) / 1_000);
  const windows = Math.floor(samples.length / length);
  return Array.from({ length: windows }, (_, index) => {
    const window = samples.subarray(index * length, (index + 1) * length);
    return BANDS.map((band) => {
      const turn = (2 * Math.PI * band) / rate;
      const sine = window.reduce((sum, value, at) => sum + value * Math.sin(turn * at), 0);
      const cosine = window.reduce((sum, value, at) => sum + value * Math.cos(turn * at), 0);
      return Math.log(1 + Math.hypot(sine, cosine) / length);
    });
  });
}

/** The correlation of two recordings, from 0 to 1. */
function compare(heard: number[][], known: number[][], shift: number): number {
  const silence = BANDS.map(() => 0);
  const pairs = known.flatMap((window, index) => {
    const other = heard[index + shift] ?? silence;
    return window.map((value, band): [number, number] => [value, other[band] ?? 0]);
  });
  const means = [0, 1].map((side) => {
    return pairs.reduce((sum, pair) => sum + (pair[side] ?? 0), 0) / pairs.length;
  });
  const [a = 0, b = 0] = means;
  const product = pairs.reduce((sum, [x, y]) => sum + (x - a) * (y - b), 0);
  const powers = pairs.reduce(([p, q], [x, y]) => [p + (x - a) ** 2, q + (y - b) ** 2], [0, 0]);
  return product / Math.sqrt(powers[0]! * powers[1]!) || 0;
}

export interface SpeechService extends Double {
  /** The only key it takes. */
  key: string;
}

/** Turns speech into text as OpenAI's interface does. It knows only the words that it was taught. */
export function createSpeechService(words: Readonly<Record<string, Buffer>>): SpeechService {
  const vocabulary = Object.entries(words).map(([text, wav]) => ({
    text,
    known: listen(readSound(wav)),
  }));

  function recognize(wav: Buffer): string {
    const heard = listen(readSound(wav));
    const shifts = Array.from({ length: 2 * MAX_SHIFT + 1 }, (_, index) => index - MAX_SHIFT);
    const found = vocabulary.map(({ text, known }) => {
      return { text, likeness: Math.max(...shifts.map((shift) => compare(heard, known, shift))) };
    });
    const [best] = found.toSorted((a, b) => b.likeness - a.likeness);
    return best && best.likeness > SAME_WORDS ? best.text : '';
  }

  async function answer({ path, headers, body }: ServiceRequest) {
    if (headers.authorization !== `Bearer ${service.key}`) {
      return { status: 401, body: { error: { message: 'Incorrect API key provided.' } } };
    }
    if (path !== '/v1/audio/transcriptions') return { status: 404, body: {} };
    const type = headers['content-type'] ?? '';
    const form = await new Response(new Uint8Array(body), {
      headers: { 'content-type': type },
    }).formData();
    const file = form.get('file');
    if (!(file instanceof File) || !form.get('model')) return { status: 400, body: {} };
    return { body: { text: recognize(Buffer.from(await file.arrayBuffer())) } };
  }

  const service: SpeechService = { origin: 'https://api.openai.com', key: 'sk-speech', answer };
  return service;
}
