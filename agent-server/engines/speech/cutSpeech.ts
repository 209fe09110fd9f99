/** The model hears no more than 30 seconds at once. */
const MAX_PART_S = 29;
/** A pause is looked for behind this much of a part. */
const MIN_PART_S = 20;
const PAUSE_S = 0.2;

/** The sound in parts that the model can hear, cut where it is quietest. */
export function* cutSpeech(samples: Float32Array, sampleRate: number): Generator<Float32Array> {
  let start = 0;
  while (samples.length - start > MAX_PART_S * sampleRate) {
    const end = quietest(samples, start + MIN_PART_S * sampleRate, start + MAX_PART_S * sampleRate);
    yield samples.subarray(start, end);
    start = end;
  }
  // The engine ends its process when it gets no sound at all.
  if (start < samples.length) yield samples.subarray(start);

  function quietest(sound: Float32Array, from: number, to: number): number {
    const length = PAUSE_S * sampleRate;
    let best = { at: to, loudness: Infinity };
    for (let at = from; at + length <= to; at += length) {
      const loudness = sound.subarray(at, at + length).reduce((sum, value) => sum + value ** 2, 0);
      if (loudness < best.loudness) best = { at: at + length / 2, loudness };
    }
    return best.at;
  }
}
