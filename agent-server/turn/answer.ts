import { randomBytes, randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import { costOf } from '../models/prices.ts';
import {
  type ChosenModel,
  ModelError,
  type ModelEvent,
  type ModelRequest,
  type ModelUsage,
  type Thinking,
  type ToolDefinition,
} from '../contracts.ts';
import {
  type Message,
  type MessagePart,
  type MessageUsage,
  VISIBLE,
  isShown,
  nowInSeconds,
  textOf,
} from '../sessions/messages.ts';
import {
  type Update,
  messageChunk,
  messageUsage,
  statusMessage,
  thoughtChunk,
  toolCallUpdate,
} from '../sessions/updates.ts';
import { estimateTokens, requestTokens } from './modelMessages.ts';
import { toolStep } from './toolStep.ts';

const RETRY_PAUSES_MS = [1_000, 3_000, 9_000];
/** How long a provider may keep a request waiting that it wants to get later. */
const PATIENCE_MS = 300_000;
const LONGEST_GUESS_MS = 30_000;
const COUNT_DOWN_MS = 5_000;
/** A crash loses no more of a streaming answer than this. */
const SAVE_EVERY_MS = 1_000;
const EMPTY_ANSWER = '模型达到了输出上限，没有给出回答。';

export type ToolCall = Extract<MessagePart, { type: 'tool_call' }>;
type EndReason = Extract<ModelEvent, { type: 'end' }>['reason'];

export interface Answer {
  message: Message;
  calls: ToolCall[];
  usage: MessageUsage & ModelUsage;
  reason: EndReason;
}

interface Output {
  send(update: Update): void;
  save(message: Message): void;
  /** Shows a line that stays in the conversation. */
  tell?(text: string, isToldOnce?: boolean): void;
  /** Tells how to store at once what has come so far. */
  writing(save: () => void): void;
  /** Nobody sees the answer, so one that breaks off is asked for again. */
  isHidden?: true;
}

/** Turns the events of one model request into one message, its updates and its stored form. */
class AnswerWriter {
  readonly message: Message;
  readonly #output: Output;
  readonly #model: ChosenModel;
  readonly #tools: readonly ToolDefinition[];
  /**
   * Told only with the whole answer: a call of one that breaks off would never get its end. Each
   * stands before the part at `place`: providers want their thoughts and calls back in order.
   */
  readonly #calls: { call: ToolCall; place: number }[] = [];
  readonly #started = performance.now();
  #firstTokenMs: number | undefined;
  #savedAt = performance.now();
  usage: ModelUsage | undefined;
  requestId: string | undefined;
  reason: EndReason = 'stop';

  constructor(model: ChosenModel, tools: readonly ToolDefinition[], output: Output) {
    const inference = { provider: model.provider, requestedModel: model.model };
    this.message = {
      id: `msg_${randomUUID()}`,
      role: 'assistant',
      created: nowInSeconds(),
      parts: [],
      metadata: { ...VISIBLE, inference },
    };
    this.#model = model;
    this.#tools = tools;
    this.#output = output;
  }

  get started(): boolean {
    return this.message.parts.some(isShown);
  }

  /** True for the first piece. */
  #introduce(): boolean {
    if (this.#firstTokenMs !== undefined) return false;
    this.#firstTokenMs = Math.round(performance.now() - this.#started);
    return true;
  }

  /** Who answers is told once, not with each of many small pieces. */
  #head(): Message {
    return this.#introduce() ? this.message : { ...this.message, metadata: VISIBLE };
  }

  take(event: ModelEvent): void {
    switch (event.type) {
      case 'response':
        this.requestId = event.requestId;
        if (event.resolvedModel && this.message.metadata.inference) {
          this.message.metadata.inference.resolvedModel = event.resolvedModel;
        }
        return;
      case 'progress':
        this.#output.send(statusMessage('progress', event.text));
        return;
      case 'left_out':
        this.#output.tell?.(event.text, event.isToldOnce);
        return;
      case 'usage':
        this.usage = event.usage;
        return;
      case 'end':
        this.reason = event.reason;
        return;
      case 'text':
        this.#addText(event.text);
        break;
      case 'thinking':
        this.#addThinking(event);
        break;
      case 'tool_call': {
        const tool = this.#tools.find(({ name }) => name === event.name);
        // Some providers count their calls anew in each answer.
        const id = `call_${randomBytes(12).toString('hex')}`;
        const step = toolStep(event.name, event.input, tool);
        this.#calls.push({ call: { ...event, id, ...step }, place: this.message.parts.length });
      }
    }
    if (performance.now() - this.#savedAt > SAVE_EVERY_MS) this.save();
  }

  /** The part that a next piece may continue: none behind a call. */
  #openPart(): MessagePart | undefined {
    const { parts } = this.message;
    return this.#calls.at(-1)?.place === parts.length ? undefined : parts.at(-1);
  }

  #addText(text: string): void {
    if (!text) return;
    const last = this.#openPart();
    if (last?.type === 'text') last.text += text;
    else this.message.parts.push({ type: 'text', text });
    this.#output.send(messageChunk(this.#head(), { type: 'text', text }));
  }

  /** A signature ends a block of thinking; one with other extras, or with nothing else, is new. */
  #addThinking(piece: Thinking): void {
    const { text, signature, extras } = piece;
    const last = this.#openPart();
    const isOpen = last?.type === 'thinking' && last.signature === undefined;
    if (isOpen && (text || signature !== undefined) && isDeepStrictEqual(last.extras, extras)) {
      last.text += text;
      if (signature !== undefined) last.signature = signature;
    } else {
      this.message.parts.push({ ...piece });
    }
    if (text) this.#output.send(thoughtChunk(this.#head(), text));
  }

  save(): void {
    this.#savedAt = performance.now();
    if (this.started) this.#output.save(this.message);
  }

  /** Stores an answer that breaks off, and how long it took; only the account knows what it cost. */
  breakOff(): void {
    if (!this.started) return;
    const usage = (this.message.metadata.usage ??= this.#measured());
    this.save();
    this.#output.send(messageUsage(this.message.id, usage));
  }

  #measured(): MessageUsage {
    return {
      ...(this.requestId && /^([0-9a-f]{32}){1,2}$/.test(this.requestId)
        ? { requestId: this.requestId }
        : {}),
      elapsedMs: Math.round(performance.now() - this.#started),
      ...(this.#firstTokenMs !== undefined && { timeToFirstTokenMs: this.#firstTokenMs }),
      isCompaction: false,
    };
  }

  /** Tells when the output limit cut the answer, and what it cut. */
  markLimit(): void {
    const { metadata, parts } = this.message;
    metadata.outputTokenLimitReached = true;
    const hasAnswer = textOf(this.message).trim() !== '';
    if (hasAnswer) metadata.outputTokenLimitKind = 'partial';
    else metadata.outputTokenLimitKind = this.started ? 'reasoning' : 'empty';
    const text = hasAnswer ? '' : EMPTY_ANSWER;
    if (!hasAnswer) {
      metadata.fallbackContent = true;
      parts.push({ type: 'text', text });
    }
    this.#output.send(messageChunk(this.message, { type: 'text', text }));
  }

  finish(request: ModelRequest): Answer {
    // What a filter has ended is not whole.
    const placed = this.reason === 'refusal' ? [] : this.#calls;
    const calls = placed.map(({ call }) => call);
    for (const [index, { call, place }] of placed.entries()) {
      this.#introduce();
      this.message.parts.splice(place + index, 0, call);
      this.#output.send(toolCallUpdate(this.message, call));
    }
    if (this.reason === 'length' && calls.length === 0) this.markLimit();
    const counted = this.usage ?? {
      inputTokens: requestTokens(request),
      outputTokens: estimateTokens(JSON.stringify(this.message.parts)),
    };
    const cost = costOf(this.#model.provider, this.#model.model, counted);
    const usage = {
      ...counted,
      ...(cost !== undefined && { cost, costSource: 'estimated' as const }),
      totalTokens: counted.inputTokens + counted.outputTokens,
      ...this.#measured(),
    };
    this.message.metadata.usage = usage;
    this.save();
    return { message: this.message, calls, usage, reason: this.reason };
  }
}

/** Asks the model once; repeats the request while nothing of the answer has been shown. */
export async function requestAnswer(
  model: ChosenModel,
  request: ModelRequest,
  output: Output,
  signal: AbortSignal,
): Promise<Answer> {
  let waitedMs = 0;
  for (let attempt = 0; ; attempt++) {
    const writer = new AnswerWriter(model, request.tools, output);
    output.writing(() => writer.save());
    try {
      for await (const event of model.engine.stream(request, signal)) {
        signal.throwIfAborted();
        writer.take(event);
      }
      signal.throwIfAborted();
      return writer.finish(request);
    } catch (error) {
      writer.breakOff();
      const isShown = writer.started && !output.isHidden;
      // A shorter request would begin a second answer behind what was shown.
      if (isShown && error instanceof ModelError && error.kind === 'context') {
        throw new ModelError(error.message, 'other');
      }
      const temporary = error instanceof ModelError && error.kind === 'temporary';
      if (signal.aborted || isShown || !temporary) throw error;
      if (error.details.isBusy) {
        const pause = pauseForBusy(error, attempt);
        waitedMs += pause;
        if (waitedMs > PATIENCE_MS) throw withWait(error);
        await countDown(pause, output, signal);
        continue;
      }
      const pause = RETRY_PAUSES_MS[attempt];
      if (pause === undefined) throw error;
      const count = `${attempt + 1}/${RETRY_PAUSES_MS.length}`;
      output.send(statusMessage('progress', `模型服务暂时没有响应，正在重试（${count}）…`));
      await sleep(pause, undefined, { signal });
    }
  }
}

/** Waits at least as long as the provider asks, and longer each time. */
function pauseForBusy({ details }: ModelError, attempt: number): number {
  return Math.max(details.waitMs ?? 0, Math.min(1_000 * 2 ** attempt, LONGEST_GUESS_MS));
}

function withWait(error: ModelError): ModelError {
  const minutes = Math.ceil((error.details.waitMs ?? 0) / 60_000);
  if (minutes < 2) return error;
  const wait = minutes < 120 ? `${minutes} 分钟` : `${Math.round(minutes / 60)} 小时`;
  return new ModelError(`${error.message} 约 ${wait}后可以再试。`, 'other');
}

async function countDown(pauseMs: number, output: Output, signal: AbortSignal): Promise<void> {
  for (let left = pauseMs; left > 0; left -= COUNT_DOWN_MS) {
    const seconds = Math.ceil(left / 1_000);
    const text = `模型服务要求稍后再问，${seconds} 秒后自动继续…`;
    output.send(statusMessage('progress', text));
    await sleep(Math.min(left, COUNT_DOWN_MS), undefined, { signal });
  }
}
