/** Hands the microphone's samples to the page. It runs on the thread that renders the sound. */
class AudioCaptureProcessor extends AudioWorkletProcessor {
  process([input]) {
    const samples = input?.[0];
    // The engine uses its buffer again.
    if (samples?.length) this.port.postMessage(samples.slice());
    return true;
  }
}

registerProcessor('audio-capture', AudioCaptureProcessor);
