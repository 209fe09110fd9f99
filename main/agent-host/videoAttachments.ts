/*
 * Lets the main process read a video that stays in the page it was attached to. A page registers
 * an id, which is tied to that page, the current account revision, an optional model and an
 * expiry. `read` looks the id up, sends the page a job under a random id and waits until `reply`
 * brings a result, the page goes away or the time runs out. Trouble inside a job arrives as an
 * ordinary `{ error }` reply, which `read` turns into a thrown error.
 */
import { randomUUID } from 'node:crypto';
import type { WebContents } from 'electron';
import type { VideoReadAnswer, VideoReadRequest } from '../../shared/files.ts';
import { sendEvent } from '../bridge/events.ts';
import type { SomeMessages } from '../bridge/serve.ts';
import { accountRevision } from '../cloud/accountSwitch.ts';
import { isObject, type JsonObject } from '../../shared/jsonObject.ts';

const LIFE_MS = 7_200_000;
const MOST_ATTACHMENTS = 128;
const MOST_READS = 3;
const WHOLE_VIDEO_LIMIT_MS = 28_000;
const READING_LIMIT_MS = 270_000;

const WINDOW_GONE = '附件窗口不可用。';

interface Attachment {
  readonly sender: WebContents;
  /** The account that was signed in then. */
  readonly revision: number;
  /** The only model that gets the video itself; without one the video can be read in pictures. */
  readonly model: string | undefined;
  readonly expires: number;
}

interface Job {
  readonly sender: WebContents;
  readonly finish: (reply: unknown) => void;
}

/** A page's `reload` and its end both leave a job without anybody who would answer it. */
const departures = ['did-navigate', 'render-process-gone', 'destroyed'] as const;

/** Attached videos stay in their windows: whoever wants one asks here, and its window answers. */
export class VideoAttachmentReader {
  readonly #revision: () => number;
  readonly #attachments = new Map<string, Attachment>();
  readonly #jobs = new Map<string, Job>();

  constructor(revision: () => number) {
    this.#revision = revision;
  }

  /** The first registration of an id stands. */
  register(sender: WebContents, id: unknown, model: unknown): void {
    // Anything else is ignored without an error. The pattern takes 36 lower-case hex digits or
    // hyphens in any order, so an id with capitals is not registered.
    if (typeof id !== 'string' || !/^[0-9a-f-]{36}$/.test(id) || this.#attachments.has(id)) return;
    // A Map keeps the order of insertion, so its first key is the oldest registration.
    const [earliest] = this.#attachments.keys();
    if (earliest && this.#attachments.size >= MOST_ATTACHMENTS) this.#attachments.delete(earliest);
    this.#attachments.set(id, {
      sender,
      revision: this.#revision(),
      model: typeof model === 'string' && model ? model : undefined,
      expires: Date.now() + LIFE_MS,
    });
  }

  /** Only the window that was asked can answer, and only once. */
  reply(sender: WebContents, jobId: string, reply: unknown): void {
    // An answer that comes after the time limit finds no job here and is dropped.
    const job = this.#jobs.get(jobId);
    if (job?.sender === sender) job.finish(reply);
  }

  async read(request: VideoReadRequest): Promise<JsonObject> {
    const model = 'nativeModel' in request ? request.nativeModel : undefined;
    const { sender, revision } = this.#find(request.id, model);
    // Nothing is awaited between this check and the entry that `#ask` makes in the map, so two
    // reads can't both take the last place.
    if (this.#jobs.size >= MOST_READS) throw new Error('正在处理其他视频，请稍后再试。');
    const reply = await this.#ask(sender, request, model ? WHOLE_VIDEO_LIMIT_MS : READING_LIMIT_MS);
    // Stands before the reply is looked at, so that not even an error text of the page gets to
    // another account.
    if (this.#revision() !== revision) throw new Error('账号已变化，请重新添加视频。');
    const { error, data, summary, sheet } = isObject(reply) ? reply : {};
    if (typeof error === 'string') throw new Error(error);
    if (!model) return { summary, sheet };
    if (typeof data !== 'string' || !data.startsWith('data:video/')) {
      throw new Error('无法读取原视频。');
    }
    return { data };
  }

  #find(id: string, model: string | undefined): Attachment {
    const found = this.#attachments.get(id);
    // For an unknown id the first comparison sets undefined against a number and fails, so the
    // later ones never touch a missing attachment. The model has to match exactly, with undefined
    // on both sides for a video read in pictures.
    const isUsable =
      found?.revision === this.#revision() &&
      found.model === model &&
      !found.sender.isDestroyed() &&
      Date.now() < found.expires;
    if (!isUsable) throw new Error('视频附件失效，请重新添加。');
    return found;
  }

  async #ask(sender: WebContents, request: VideoReadRequest, limitMs: number): Promise<unknown> {
    const jobId = randomUUID();
    const { promise, resolve } = Promise.withResolvers<unknown>();
    const leave = () => resolve({ error: WINDOW_GONE } satisfies VideoReadAnswer);
    // A promise settles once: whichever of answer, departure and timer comes first counts, and the
    // others change nothing.
    const timer = setTimeout(() => resolve({ error: '视频读取超时，请缩短时间范围。' }), limitMs);
    this.#jobs.set(jobId, { sender, finish: resolve });
    for (const departure of departures) sender.once(departure as 'destroyed', leave);
    if (!sendEvent(sender, 'video-read', jobId, request)) leave();
    try {
      return await promise;
    } finally {
      // Runs after each outcome. It frees the place among the running reads and takes off the
      // listeners that did not fire, which would otherwise pile up on a page that is read often.
      clearTimeout(timer);
      this.#jobs.delete(jobId);
      for (const departure of departures) sender.off(departure as 'destroyed', leave);
    }
  }
}

export const videoAttachmentReader = new VideoAttachmentReader(accountRevision);

/** The part of the knowledge bridge that reads videos. */
export const readVideo = ({ id, ...wanted }: JsonObject): Promise<JsonObject> =>
  videoAttachmentReader.read({ ...wanted, id: String(id) });

export const videoMessages = {
  registerVideo: ({ page }, id, model) => videoAttachmentReader.register(page, id, model),
  videoResult: ({ page }, jobId, answer) => videoAttachmentReader.reply(page, jobId, answer),
} satisfies SomeMessages;
