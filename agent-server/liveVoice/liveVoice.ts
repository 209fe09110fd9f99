/*
 * Lets a client talk to a session by voice. Starting a call checks the setting and the provider,
 * opens a `LiveCall` and writes what is said through a `SpokenTranscript`. When the voice
 * delegates something, the session answers a hidden prompt and its last words go back to the voice
 * as commentary. `#running` holds the calls from their start until their `ended` promise settles,
 * and both stopping and closing find them there.
 */
import { z } from 'zod';
import { type Client, type ClientMethodTable, type ConfigStore, messageOf } from '../contracts.ts';
import type { ProviderSettings } from '../models/providers.ts';
import { lastWords, VISIBLE } from '../sessions/messages.ts';
import type { Sessions } from '../sessions/sessions.ts';
import type { SessionStore } from '../sessions/sessionStore.ts';
import { cutMiddle } from '../turn/modelMessages.ts';
import { userMessage } from '../turn/turn.ts';
import { LiveCall } from './liveCall.ts';
import { SpokenTranscript } from './spokenTranscript.ts';

const ENABLED = 'NIMBREL_LIVE_VOICE_ENABLED';
const PROVIDER = 'openai';
/**
 * The setting may come as a boolean, a text or a number; a value outside this list, such as 'yes',
 * counts as off.
 */
const waysToSayOn: readonly unknown[] = [true, 'true', '1', 1];
/** The provider takes 500; this count is a rough one. */
const COMMENTARY_TOKENS = 400;

const INSTRUCTIONS =
  'You are the voice of Orvane, an assistant that works with files and tools on the computer of the user. Speak the language of the user, briefly and plainly. Delegate whatever needs files, tools, facts or more than a moment of thought, say that you are at it, and tell the result when it comes. Never claim that something was done before its result says so.';
/**
 * Stands in for the request itself, which the model finds in the spoken messages stored before
 * this prompt.
 */
const TASK =
  '[The messages above were spoken in a live call. Do what the user has just asked for there. Your last message is read out: keep it to a few short sentences without formatting.]';

const ofSession = z.object({ sessionId: z.string() });
const startParams = ofSession.extend({
  offerSdp: z.string().min(1),
  instructions: z.string().nullish(),
});
const stopParams = ofSession.extend({ interactionId: z.string() });

interface Services {
  sessions: Sessions;
  store: SessionStore;
  config: ConfigStore;
  settings: ProviderSettings;
}

interface Running {
  readonly sessionId: string;
  readonly call: LiveCall;
}

export class LiveVoice {
  readonly #services: Services;
  /**
   * Keyed by the id of the call, which the client knows as `interactionId`.
   */
  readonly #running = new Map<string, Running>();

  constructor(services: Services) {
    this.#services = services;
  }

  async #isOn(): Promise<boolean> {
    return waysToSayOn.includes(await this.#services.config.read(ENABLED));
  }

  /**
   * Answers why no call can be made, or an empty text if one can.
   */
  async #unavailable(): Promise<string> {
    if (!(await this.#isOn())) return '实时语音已关闭，可在“设置 → 聊天”中开启';
    const provider = await this.#services.settings.find(PROVIDER);
    return provider?.configured ? '' : '实时语音需要 OpenAI 的 API Key，请在“设置 → 模型”中填写';
  }

  async #start(client: Client, params: z.infer<typeof startParams>) {
    const { sessions, store, settings } = this.#services;
    const { sessionId, offerSdp, instructions } = params;
    const problem = await this.#unavailable();
    const provider = await settings.find(PROVIDER);
    if (problem || !provider) throw new Error(`${problem}。`);
    const session = sessions.watched(client, sessionId);
    const transcript = new SpokenTranscript(store, session);
    // Delegations are chained, so a second one waits until the first has been worked on and
    // reported to the voice.
    let tasks = Promise.resolve();
    const { call, answerSdp } = await LiveCall.start(
      await settings.withSecrets(provider),
      offerSdp,
      instructions ?? INSTRUCTIONS,
      {
        said: (speaker, text) => transcript.add(speaker, text),
        delegated: (id) => {
          tasks = tasks.then(async () => {
            const result = await this.#work(client, sessionId, transcript);
            call.comment(id, result);
            // What was said during the task came only now, and nobody says any more.
            if (!this.#running.has(call.id)) transcript.finish();
          });
        },
      },
    );
    const hangUp = () => void call.close();
    this.#running.set(call.id, { sessionId, call });
    // Runs however the call ends, whether by a stop, a hang-up or a lost socket. During a task
    // there is no growing message for `finish` to store, since the words are held; the delegation
    // above stores them later, once it sees that the call has left `#running`.
    void call.ended.then((outcome) => {
      transcript.finish();
      this.#running.delete(call.id);
      client.closed.removeEventListener('abort', hangUp);
      const update = { sessionUpdate: 'live_voice_interaction_ended', outcome };
      session.send({ own: true, update: { ...update, interactionId: call.id } });
    });
    client.closed.addEventListener('abort', hangUp, { once: true });
    // An abort that came while the call was being set up fires no event for a listener added now,
    // so it is checked by hand. The call would otherwise stay open for a client that has gone.
    if (client.closed.aborted) hangUp();
    return { interactionId: call.id, answerSdp };
  }

  /** Does what was asked for in the call; answers what there is to say about it. */
  async #work(client: Client, sessionId: string, transcript: SpokenTranscript): Promise<string> {
    const { sessions, store } = this.#services;
    const prompt = userMessage([{ type: 'text', text: TASK }]);
    prompt.metadata = { ...VISIBLE, userVisible: false };
    // Waits before holding the transcript, so that words spoken while another turn still runs are
    // written as usual. `hold` then stores the growing message, which puts the spoken request
    // ahead of the prompt.
    await sessions.untilIdle(sessionId);
    const release = transcript.hold();
    try {
      const reason = await sessions.answer(client, sessionId, prompt);
      if (reason === 'cancelled') return 'The user has stopped this task.';
      // Read before `release` runs, so the held words cannot be mistaken for the result.
      const words = lastWords(store.messages(sessionId));
      return cutMiddle(words || 'Done, without a result.', COMMENTARY_TOKENS);
    } catch (error) {
      // A failure becomes words for the voice instead of an exception, which would break the chain
      // of delegations.
      return `It failed: ${cutMiddle(messageOf(error), COMMENTARY_TOKENS)}`;
    } finally {
      release();
    }
  }

  async #stop({ sessionId, interactionId }: z.infer<typeof stopParams>): Promise<void> {
    const running = this.#running.get(interactionId);
    // An unknown id, a call that has already ended and a call of another session are all passed
    // over without an error.
    if (running?.sessionId !== sessionId) return;
    if ((await running.call.close()) === 'failed') throw new Error('语音服务没有确认通话已结束。');
  }

  readonly methods: ClientMethodTable = {
    'session/live-voice/availability': async () => {
      // Whoever has not asked for it need not see what it lacks.
      if (!(await this.#isOn())) return { status: 'unavailable', message: '' };
      const message = await this.#unavailable();
      return message
        ? { status: 'unavailable', message }
        : { status: 'ready', message: '开始实时语音' };
    },
    'session/live-voice/start': (params, client) => this.#start(client, startParams.parse(params)),
    'session/live-voice/stop': (params) => this.#stop(stopParams.parse(params)),
  };

  async close(): Promise<void> {
    // The calls hang up side by side, so their time limits do not add up. A failed outcome is a
    // value, not a rejection, and does not keep the others from closing.
    await Promise.all([...this.#running.values()].map(({ call }) => call.close()));
  }
}
