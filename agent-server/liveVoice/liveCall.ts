import { randomUUID } from 'node:crypto';
import { WebSocket } from 'ws';
import { z } from 'zod';
import { apiUrl, endpointOf } from '../models/endpoints.ts';
import type { Provider } from '../models/providers.ts';

const MODEL = 'gpt-live-1.1';
const START_LIMIT_MS = 15_000;
/** How long the provider may take to say that a call has ended. */
const CLOSE_LIMIT_MS = 5_000;

export type CallOutcome = 'stopped' | 'failed';
type Speaker = 'user' | 'assistant';

/** What happens in a call, as far as the session needs to know. */
export interface CallEvents {
  said(speaker: Speaker, text: string): void;
  /** The voice hands over what it cannot do itself. */
  delegated(delegationId: string): void;
}

const startAnswer = z.object({
  session: z.object({ id: z.string().regex(/^[\w-]+$/) }),
  transport: z.object({ sdp: z.string() }),
});

const callEvent = z.discriminatedUnion('type', [
  z.object({ type: z.literal('session.input_transcript.delta'), delta: z.string() }),
  z.object({ type: z.literal('session.output_transcript.delta'), delta: z.string() }),
  z.object({
    type: z.literal('session.delegation.created'),
    delegation: z.object({ id: z.string() }),
  }),
  z.object({ type: z.literal('session.closed'), reason: z.string().optional() }),
]);

const ordinaryEnds = new Set(['close_requested', 'remote_hangup']);

/**
 * One spoken conversation with the provider's voice. The sound goes from the window to the provider
 * and back; this end hears what is said and done. An open call costs money, so whoever starts one
 * ends it with `close`.
 */
export class LiveCall {
  readonly id: string;
  readonly #socket: WebSocket;
  readonly #events: CallEvents;
  readonly #end = Promise.withResolvers<CallOutcome>();

  private constructor(id: string, socket: WebSocket, events: CallEvents) {
    this.id = id;
    this.#socket = socket;
    this.#events = events;
    socket.on('message', (data) => this.#take(Buffer.isBuffer(data) ? data.toString() : ''));
    socket.on('error', () => this.#finish('failed'));
    socket.on('close', () => this.#finish('failed'));
  }

  get ended(): Promise<CallOutcome> {
    return this.#end.promise;
  }

  /** `offerSdp` is the window's side of the sound; answers the call and the provider's side. */
  static async start(
    provider: Provider,
    offerSdp: string,
    instructions: string,
    events: CallEvents,
  ): Promise<{ call: LiveCall; answerSdp: string }> {
    const { key = '' } = endpointOf(provider);
    const headers = { Authorization: `Bearer ${key}` };
    const address = apiUrl(provider, 'live/sessions');
    const reply = await fetch(address, {
      method: 'POST',
      headers: { ...headers, 'Content-Type': 'application/json' },
      body: JSON.stringify({
        session: { model: MODEL, instructions, delegation: { type: 'client' } },
        transport: { type: 'webrtc', sdp: offerSdp },
      }),
      redirect: 'manual',
      signal: AbortSignal.timeout(START_LIMIT_MS),
    });
    if (!reply.ok) {
      await reply.body?.cancel();
      throw new Error(`语音服务没有接通（HTTP ${reply.status}）。`);
    }
    const { session, transport } = startAnswer.parse(await reply.json());
    const socket = new WebSocket(`${address.replace(/^http/, 'ws')}/${session.id}/attach`, {
      headers,
      handshakeTimeout: START_LIMIT_MS,
    });
    const call = new LiveCall(session.id, socket, events);
    await new Promise((resolve, reject) => {
      socket.once('open', resolve);
      socket.once('error', reject);
    });
    return { call, answerSdp: transport.sdp };
  }

  #take(text: string): void {
    const event = callEvent.safeParse(parseJson(text)).data;
    switch (event?.type) {
      case 'session.input_transcript.delta':
        return this.#events.said('user', event.delta);
      case 'session.output_transcript.delta':
        return this.#events.said('assistant', event.delta);
      case 'session.delegation.created':
        return this.#events.delegated(event.delegation.id);
      case 'session.closed':
        return this.#finish(ordinaryEnds.has(event.reason ?? '') ? 'stopped' : 'failed');
      case undefined:
    }
  }

  /** The first outcome counts. */
  #finish(outcome: CallOutcome): void {
    this.#end.resolve(outcome);
    this.#socket.close();
  }

  #send(event: { type: string; [field: string]: unknown }): void {
    if (this.#socket.readyState !== WebSocket.OPEN) return;
    this.#socket.send(JSON.stringify({ event_id: `event_${randomUUID()}`, ...event }));
  }

  /** Tells the voice what has come of something it had handed over. */
  comment(delegationId: string, content: string): void {
    this.#send({ type: 'session.commentary.append', delegation_id: delegationId, content });
  }

  async close(): Promise<CallOutcome> {
    this.#send({ type: 'session.close' });
    const limit = setTimeout(() => this.#finish('failed'), CLOSE_LIMIT_MS);
    try {
      return await this.ended;
    } finally {
      clearTimeout(limit);
    }
  }
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
