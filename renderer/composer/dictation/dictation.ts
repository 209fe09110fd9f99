import { SPEECH_RATE, encodeWav } from '../../../shared/wav.ts';
import { listenAccountEnd } from '../../account/panel/accountState.ts';
import { appEvents, listenAppEvent } from '../../agent/appEvents.ts';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import { transcribeDictation } from '../../agent/providers/dictation.ts';
import { readAsDataUrl } from '../../lib/dataUrl.ts';
import { createStore } from '../../lib/store.ts';
import { explainMicrophone, openMicrophone, releaseMicrophone } from '../../shell/microphone.ts';
import { SpokenTexts } from './spokenTexts.ts';
import { Utterances } from './utterances.ts';

const AUDIO_TYPE = 'audio/wav';
/** A file of its own beside the page: it runs on another thread. */
const workletUrl = () => new URL('audio-capture-worklet.js', location.href.split('#')[0]).href;

/** `starting` while the microphone is asked for. */
type MicrophoneState = 'closed' | 'starting' | 'open';

interface Capture {
  provider: string;
  /** Aborted when the microphone closes; everything that hangs on it is freed then. */
  closed: AbortController;
  utterances: Utterances;
}

export interface DictationHost {
  /**
   * Called with the text of each utterance, in the order in which they were spoken; the next one
   * waits for it. `isHeld`: the text had to wait until the user helped.
   */
  onTranscription: (text: string, isHeld: boolean) => unknown;
  onError: (text: string) => void;
}

async function transcribe(sound: Float32Array, provider: string): Promise<string> {
  const url = await readAsDataUrl(new Blob([encodeWav(sound)], { type: AUDIO_TYPE }));
  return transcribeDictation(url.slice(url.indexOf(',') + 1), AUDIO_TYPE, provider);
}

/** Turns what is said into the microphone into text, one utterance after the other. */
export class Dictation {
  readonly microphone = createStore<MicrophoneState>('closed');
  readonly texts = new SpokenTexts({
    take: (text, isHeld) => this.#host?.onTranscription(text, isHeld),
    tellFailure: (error) => this.#host?.onError(getErrorMessage(error)),
  });
  #host: DictationHost | undefined;
  #current: Capture | undefined;

  /** From now on `host` gets what arrives. */
  serve(host: DictationHost): void {
    this.#host = host;
  }

  async start(provider: string, deviceId: string): Promise<void> {
    this.#close();
    const capture = { provider, closed: new AbortController(), utterances: new Utterances() };
    this.#current = capture;
    this.microphone.set('starting');
    try {
      await this.#open(capture, deviceId);
      this.microphone.set('open');
    } catch (error) {
      // The user did not wait for it.
      if (capture.closed.signal.aborted) return;
      this.#close();
      this.#host?.onError(explainMicrophone(error));
    }
  }

  /** Closes the microphone at once; what was said before still becomes text. */
  stop(): void {
    const capture = this.#current;
    if (!capture) return;
    this.#close();
    const rest = capture.utterances.take();
    if (rest) this.#send(capture, rest);
  }

  /** The text box goes. What has not become text yet waits there until the user asks for it. */
  leave(): void {
    this.#close();
    this.texts.stopWaiting();
  }

  /** Stops, and drops what has not become text yet. */
  end(): void {
    this.#close();
    this.texts.clear();
  }

  retry(provider: string): void {
    void this.texts.retry((sound) => transcribe(sound, provider));
  }

  #close(): void {
    this.#current?.closed.abort();
    this.#current = undefined;
    this.microphone.set('closed');
  }

  async #open(capture: Capture, deviceId: string): Promise<void> {
    const { signal } = capture.closed;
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
      if (utterance) this.#send(capture, utterance);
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
      // The track ends when the microphone is unplugged, not when it is closed here.
      track.addEventListener('ended', () => {
        this.stop();
        this.#host?.onError('麦克风已断开，听写停止了。');
      });
    }
  }

  #send({ provider }: Capture, utterance: Float32Array): void {
    void this.texts.add(utterance, (sound) => transcribe(sound, provider));
  }
}

const kept = new Map<string, Dictation>();

/** The dictation of a session, or of another place with a name of its own. */
export function keptDictation(place: string): Dictation {
  const known = kept.get(place) ?? new Dictation();
  kept.set(place, known);
  return known;
}

/** The next account must not find what the former one has said. */
listenAccountEnd(() => kept.forEach((dictation) => dictation.end()));
listenAppEvent(appEvents.SESSION_DELETED, ({ sessionId }) => {
  kept.get(sessionId)?.end();
  kept.delete(sessionId);
});
