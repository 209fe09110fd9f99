import { availableParallelism } from 'node:os';
import sherpa, { type OfflineRecognizer } from 'sherpa-onnx-node';
import { cutSpeech } from './cutSpeech.ts';

/** The names of a Whisper model's files in their folder. */
export interface SpeechModel {
  folder: string;
  encoder: string;
  decoder: string;
  tokens: string;
}

interface Speech {
  model: SpeechModel;
  samples: Float32Array;
}

const SAMPLE_RATE = 16_000;
const MAX_THREADS = 4;

let loaded: { name: string; recognizer: Promise<OfflineRecognizer> } | undefined;
/** One after the other: side by side they would only slow each other down. */
let last: Promise<unknown> = Promise.resolve();

function load({ folder, encoder, decoder, tokens }: SpeechModel): Promise<OfflineRecognizer> {
  if (loaded?.name !== encoder) {
    // The engine may misread a path with Chinese names, so it gets only names of files.
    process.chdir(folder);
    const numThreads = Math.min(MAX_THREADS, availableParallelism());
    const modelConfig = { whisper: { encoder, decoder, language: '' }, tokens, numThreads };
    loaded = { name: encoder, recognizer: sherpa.OfflineRecognizer.createAsync({ modelConfig }) };
    // The model's files may be replaced by whole ones.
    loaded.recognizer.catch(() => (loaded = undefined));
  }
  return loaded.recognizer;
}

async function recognize({ model, samples }: Speech, signal: AbortSignal): Promise<string> {
  const recognizer = await load(model);
  const texts: string[] = [];
  for (const part of cutSpeech(samples, SAMPLE_RATE)) {
    signal.throwIfAborted();
    const stream = recognizer.createStream();
    // The usual limit cuts off whoever speaks quickly, and Chinese at any speed.
    stream.setOption('max_tokens_per_second', '30');
    stream.acceptWaveform({ samples: part, sampleRate: SAMPLE_RATE });
    texts.push((await recognizer.decodeAsync(stream)).text.trim());
  }
  return texts.filter(Boolean).join(' ');
}

/** What is said; an empty text for silence. */
export function transcribe(speech: Speech, { signal }: { signal: AbortSignal }): Promise<string> {
  const text = last.then(() => recognize(speech, signal));
  last = text.catch(() => undefined);
  return text;
}
