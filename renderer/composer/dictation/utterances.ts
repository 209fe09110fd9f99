import { SPEECH_RATE } from '../../../shared/wav.ts';

/** What is louder counts as speech. */
const SPEECH_LEVEL = 0.015;
/** A longer silence ends an utterance. */
const CLOSING_SILENCE_MS = 800;
/** Anything shorter was a click or a cough. */
const SHORTEST_SPEECH_MS = 200;

const lengthOf = (frames: readonly Float32Array[]) =>
  frames.reduce((length, frame) => length + frame.length, 0);

function join(frames: readonly Float32Array[]): Float32Array {
  const whole = new Float32Array(lengthOf(frames));
  let end = 0;
  for (const frame of frames) {
    whole.set(frame, end);
    end += frame.length;
  }
  return whole;
}

function isLoud(frame: Float32Array): boolean {
  const power = frame.reduce((sum, sample) => sum + sample ** 2, 0) / frame.length;
  return Math.sqrt(power) > SPEECH_LEVEL;
}

/** Cuts the sound of a microphone into utterances. It measures time by the sound itself. */
export class Utterances {
  #frames: Float32Array[] = [];
  #speechMs = 0;
  #silenceMs = 0;

  /** Answers the utterance that ends with this frame. */
  add(frame: Float32Array): Float32Array | undefined {
    const ms = (frame.length * 1_000) / SPEECH_RATE;
    if (isLoud(frame)) {
      this.#speechMs += this.#silenceMs + ms;
      this.#silenceMs = 0;
    } else if (this.#frames.length === 0) return undefined;
    else this.#silenceMs += ms;
    this.#frames.push(frame);
    if (this.#silenceMs <= CLOSING_SILENCE_MS) return undefined;
    const isSpeech = this.#speechMs > SHORTEST_SPEECH_MS;
    const utterance = this.take();
    return isSpeech ? utterance : undefined;
  }

  /** The utterance that has begun, whatever its length. */
  take(): Float32Array | undefined {
    const frames = this.#frames;
    this.#frames = [];
    this.#speechMs = 0;
    this.#silenceMs = 0;
    return frames.length > 0 ? join(frames) : undefined;
  }
}
