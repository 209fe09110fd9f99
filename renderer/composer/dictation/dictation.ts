import { SPEECH_RATE, encodeWav } from '../../../shared/wav.ts';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import { transcribeDictation } from '../../agent/providers/dictation.ts';
import { readAsDataUrl } from '../../lib/dataUrl.ts';
import { createStore } from '../../lib/store.ts';
import { explainMicrophone, openMicrophone, releaseMicrophone } from '../../shell/microphone.ts';
import { Utterances } from './utterances.ts';

const AUDIO_TYPE = 'audio/wav';
/** A file of its own beside the page: it runs on another thread. */
const workletUrl = () => new URL('audio-capture-worklet.js', location.href.split('#')[0]).href;

interface DictationState {
  /** `starting` while the microphone is asked for. */
  readonly microphone: 'closed' | 'starting' | 'open';
  readonly isTranscribing: boolean;
}

const idle: DictationState = { microphone: 'closed', isTranscribing: false };

export interface DictationHost {
  /** Called with each utterance's text as it arrives. */
  onTranscription: (text: string) => unknown;
  onError: (text: string) => void;
}

/** One recording. What comes for a former one is dropped. */
interface Capture {
  provider: string;
  /** Aborted when the microphone closes; everything that hangs on it is freed then. */
  microphone: AbortController;
  utterances: Utterances;
  /** How many utterances are on their way to become text. */
  pending: number;
}

/** Turns what is said into the microphone into text, one utterance after the other. */
export class Dictation {
  readonly state = createStore(idle);
  #host: DictationHost | undefined;
  #current: Capture | undefined;

  /** From now on `host` gets what arrives. */
  serve(host: DictationHost): void {
    this.#host = host;
  }

  async start(provider: string, deviceId: string): Promise<void> {
    this.end();
    const microphone = new AbortController();
    const capture = { provider, microphone, utterances: new Utterances(), pending: 0 };
    this.#current = capture;
    this.#show({ microphone: 'starting' });
    try {
      await this.#open(capture, deviceId);
      this.#show({ microphone: 'open' });
    } catch (error) {
      // The user did not wait for it.
      if (microphone.signal.aborted) return;
      this.end();
      this.#host?.onError(explainMicrophone(error));
    }
  }

  /** Closes the microphone at once; what was said before still becomes text. */
  stop(): void {
    const capture = this.#current;
    if (!capture) return;
    capture.microphone.abort();
    this.#show({ microphone: 'closed' });
    const rest = capture.utterances.take();
    if (rest) void this.#send(capture, rest);
  }

  /** Stops, and drops what has not become text yet. */
  end(): void {
    this.#current?.microphone.abort();
    this.#current = undefined;
    this.state.set(idle);
  }

  #show(change: Partial<DictationState>): void {
    this.state.set({ ...this.state.get(), ...change });
  }

  async #open(capture: Capture, deviceId: string): Promise<void> {
    const { signal } = capture.microphone;
    const whenClosed = (free: () => void) => {
      if (signal.aborted) free();
      else signal.addEventListener('abort', free, { once: true });
    };
    const stream = await openMicrophone(deviceId);
    whenClosed(() => releaseMicrophone(stream));
    signal.throwIfAborted();
    const context = new AudioContext({ sampleRate: SPEECH_RATE });
    whenClosed(() => void context.close());
    await context.audioWorklet.addModule(workletUrl());
    signal.throwIfAborted();
    const node = new AudioWorkletNode(context, 'audio-capture');
    node.port.onmessage = ({ data }: MessageEvent<Float32Array>) => {
      const utterance = capture.utterances.add(data);
      if (utterance) void this.#send(capture, utterance);
    };
    whenClosed(() => {
      node.port.onmessage = null;
      node.disconnect();
    });
    // Sound that leads nowhere is not rendered; nobody wants to hear themselves.
    const silence = new GainNode(context, { gain: 0 });
    context.createMediaStreamSource(stream).connect(node).connect(silence);
    silence.connect(context.destination);
    for (const track of stream.getTracks()) {
      // Only when it is unplugged, not when it is closed here.
      track.addEventListener('ended', () => {
        this.stop();
        this.#host?.onError('麦克风已断开，听写停止了。');
      });
    }
  }

  async #send(capture: Capture, utterance: Float32Array): Promise<void> {
    capture.pending += 1;
    this.#show({ isTranscribing: true });
    const isCurrent = () => this.#current === capture;
    try {
      const url = await readAsDataUrl(new Blob([encodeWav(utterance)], { type: AUDIO_TYPE }));
      const audio = url.slice(url.indexOf(',') + 1);
      const text = await transcribeDictation(audio, AUDIO_TYPE, capture.provider);
      if (isCurrent() && text) this.#host?.onTranscription(text);
    } catch (error) {
      if (isCurrent()) this.#host?.onError(getErrorMessage(error));
    } finally {
      capture.pending -= 1;
      if (isCurrent() && capture.pending === 0) this.#show({ isTranscribing: false });
    }
  }
}
