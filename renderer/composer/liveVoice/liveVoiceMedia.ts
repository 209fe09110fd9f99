/**
 * Carries the sound of one conversation over a WebRTC peer connection, together with a data
 * channel for JSON messages. createOffer comes first and yields the local SDP; applyAnswer takes
 * the reply and resolves once connection, channel, remote track and session start are all there.
 * If either step fails, everything is torn down and the promise rejects, while later failures go
 * to the callback given at construction. Teardown is final, so each conversation needs its own
 * instance.
 */
export const liveVoiceMediaTimeoutMs = 15_000;
const TRACK_POLL_MS = 25;

/** Waits until `isDone` holds, looking again at each of the events; fails after a time. */
function waitFor(target: EventTarget, events: readonly string[], isDone: () => boolean) {
  return new Promise<void>((resolve, reject) => {
    const listening = new AbortController();
    const end = (finish: () => void) => {
      listening.abort();
      clearTimeout(limit);
      finish();
    };
    const look = () => {
      // A check may throw to say that waiting is pointless, as isConnected does; the wait then
      // rejects at once instead of running into the time limit.
      try {
        if (isDone()) end(resolve);
      } catch (error) {
        end(() => reject(error));
      }
    };
    const timeout = () => reject(new Error('Media setup timed out'));
    const limit = setTimeout(() => end(timeout), liveVoiceMediaTimeoutMs);
    for (const event of events) target.addEventListener(event, look, { signal: listening.signal });
    // The condition may hold already, and then no event might follow. This call must stay below
    // the setting of `limit`, which `end` reads.
    look();
  });
}

function isConnected({ connectionState }: RTCPeerConnection): boolean {
  if (connectionState === 'failed' || connectionState === 'closed') {
    throw new Error('Peer connection failed');
  }
  return connectionState === 'connected';
}

/** Hears the provider say that its side is up; `stop` ends the listening. */
function waitForLiveSessionStart(channel: RTCDataChannel) {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const listening = new AbortController();
  // Binary data, unreadable JSON and other message types are passed over. A promise settles once,
  // so whichever comes first of start, error and time limit decides.
  const take = ({ data }: MessageEvent<unknown>) => {
    const type = typeof data === 'string' ? messageType(data) : undefined;
    if (type === 'session.started') resolve();
    if (type === 'error') reject(new Error('Live session failed to start'));
  };
  channel.addEventListener('message', take, { signal: listening.signal });
  const late = () => reject(new Error('Live session startup timed out'));
  const limit = setTimeout(late, liveVoiceMediaTimeoutMs);
  const stop = () => {
    listening.abort();
    clearTimeout(limit);
  };
  // Another wait may fail first.
  promise.catch(() => undefined);
  return { started: promise, stop };
}

function messageType(text: string): unknown {
  try {
    const message: unknown = JSON.parse(text);
    return typeof message === 'object' && message && 'type' in message ? message.type : undefined;
  } catch {
    return undefined;
  }
}

/** The sound of one spoken conversation: the microphone on its way out, the voice on its way in. */
export class LiveVoiceMedia {
  readonly #onFailure: () => void;
  #peer: RTCPeerConnection | undefined;
  #microphone: MediaStream | undefined;
  #remote: MediaStream | undefined;
  #channel: RTCDataChannel | undefined;
  #audio: HTMLAudioElement | undefined;
  #playback: Promise<void> | undefined;
  #isTornDown = false;

  /** `onFailure` hears of what breaks once the conversation is up. */
  constructor(onFailure: () => void) {
    this.#onFailure = onFailure;
  }

  get hasRemoteTrack(): boolean {
    return (this.#remote?.getTracks().length ?? 0) > 0;
  }

  /** Nothing of the microphone leaves before `setMuted(false)`. */
  async createOffer(): Promise<string> {
    try {
      const microphone = await navigator.mediaDevices.getUserMedia({ audio: true });
      for (const track of microphone.getTracks()) track.enabled = false;
      // Teardown may have run while the permission request was open, when there was no stream to
      // stop yet. The tracks just granted must be stopped here, or the microphone would stay in
      // use.
      if (this.#isTornDown) {
        for (const track of microphone.getTracks()) track.stop();
        throw new Error('Live voice media is unavailable');
      }
      this.#microphone = microphone;
      const peer = new RTCPeerConnection();
      this.#peer = peer;
      this.#audio = new Audio();
      this.#audio.autoplay = true;
      // The channel and the tracks have to exist before the offer is created, since the SDP
      // describes only what the peer has at that moment.
      this.#channel = peer.createDataChannel('oai-events');
      peer.addEventListener('track', ({ streams, track }) =>
        this.#play(streams[0] ?? new MediaStream([track])),
      );
      for (const track of microphone.getTracks()) peer.addTrack(track, microphone);
      await peer.setLocalDescription(await peer.createOffer());
      // The offer is handed over as one string, so it must already contain the ICE candidates.
      // That is also why the SDP is read back from localDescription afterwards.
      await waitFor(peer, ['icegatheringstatechange'], () => peer.iceGatheringState === 'complete');
      const sdp = peer.localDescription?.sdp;
      if (!sdp) throw new Error('Live voice could not create a media offer');
      return sdp;
    } catch (error) {
      this.teardown();
      throw new Error('Microphone or media setup failed', { cause: error });
    }
  }

  #play(remote: MediaStream): void {
    if (!this.#audio) return;
    this.#remote = remote;
    this.#audio.srcObject = remote;
    // A refused playback is swallowed, so it does not fail the setup that awaits this promise.
    this.#playback = this.#audio.play().catch(() => undefined);
  }

  async applyAnswer(sdp: string): Promise<void> {
    const [peer, channel] = [this.#peer, this.#channel];
    if (!peer || !channel) throw new Error('Live voice media is unavailable');
    // Listening starts before the answer is applied, so a start message that arrives as soon as
    // the channel opens is not missed.
    const start = waitForLiveSessionStart(channel);
    try {
      await peer.setRemoteDescription({ type: 'answer', sdp });
      await Promise.all([
        waitFor(peer, ['connectionstatechange'], () => isConnected(peer)),
        waitFor(channel, ['open'], () => channel.readyState === 'open'),
        this.#remoteTrack(),
        start.started,
      ]);
      await this.#playback;
      // Watching begins only after setup, so a failure during setup reaches the caller as a
      // rejection and not through the callback as well.
      this.#watchForFailures(peer);
    } catch (error) {
      this.teardown();
      throw new Error('Live voice could not connect media', { cause: error });
    } finally {
      start.stop();
    }
  }

  async #remoteTrack(): Promise<void> {
    // The arrival of the remote stream is visible only as a field here, so a tick every 25 ms
    // stands in for an event and lets waitFor apply its usual time limit.
    const clock = new EventTarget();
    const timer = setInterval(() => clock.dispatchEvent(new Event('tick')), TRACK_POLL_MS);
    try {
      await waitFor(clock, ['tick'], () => this.hasRemoteTrack);
    } finally {
      clearInterval(timer);
    }
  }

  #watchForFailures(peer: RTCPeerConnection): void {
    const fail = () => {
      if (!this.#isTornDown) this.#onFailure();
    };
    for (const track of this.#microphone?.getAudioTracks() ?? []) {
      track.addEventListener('ended', fail);
    }
    peer.addEventListener('connectionstatechange', () => {
      // 'disconnected' is left out because WebRTC can recover from it by itself.
      if (peer.connectionState === 'failed') fail();
    });
  }

  setMuted(isMuted: boolean): void {
    // A disabled track sends silence but keeps the device and the connection, so unmuting needs no
    // new negotiation.
    for (const track of this.#microphone?.getAudioTracks() ?? []) track.enabled = !isMuted;
  }

  /** Has the voice say something with the meaning of `text`. */
  sendCommentary(text: string): void {
    const content = text.trim();
    if (!content || this.#channel?.readyState !== 'open') return;
    const event_id = `event_${crypto.randomUUID()}`;
    const message = { type: 'session.commentary.append', event_id, delegation_id: null, content };
    try {
      this.#channel.send(JSON.stringify(message));
    } catch {
      // The channel has just closed, and with it the conversation.
    }
  }

  /** Lets go of the microphone and of everything else. */
  teardown(): void {
    if (this.#isTornDown) return;
    // Set before anything is released, so a createOffer still waiting for the microphone sees it,
    // and a repeated teardown does nothing.
    this.#isTornDown = true;
    for (const track of this.#microphone?.getTracks() ?? []) {
      track.enabled = false;
      track.stop();
    }
    for (const track of this.#remote?.getTracks() ?? []) track.stop();
    this.#channel?.close();
    this.#peer?.close();
    if (this.#audio) {
      this.#audio.pause();
      this.#audio.srcObject = null;
    }
    // With the fields cleared, a late setMuted or sendCommentary does nothing, and applyAnswer
    // throws.
    this.#peer = this.#channel = this.#microphone = this.#remote = undefined;
    this.#audio = this.#playback = undefined;
  }
}
