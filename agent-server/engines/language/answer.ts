/*
 * Runs chat requests on a local model, one after another, and emits each answer as events.
 * `answer` queues a request behind `last`; `answerNow` then loads the model, picks the template
 * and wraps the engine. What `generate` emits becomes a stream, passes through the wrappers and
 * only then reaches the job's own `emit`. A `ModelError` comes back as a returned failure that
 * keeps its kind and details, while other errors reject.
 */
import { randomUUID } from 'node:crypto';
import { LlamaChat, type ChatWrapper } from 'node-llama-cpp';
import type { LocalModelSettings } from '../../../shared/localModelSettings.ts';
import {
  ModelError,
  type ModelEngine,
  type ModelEvent,
  type ModelRequest,
} from '../../contracts.ts';
import { withThinkTags } from '../../models/thinkTags.ts';
import { toolNameReader } from '../../models/toolNames.ts';
import { withToolsAsText } from '../../models/toolsAsText.ts';
import { isObject } from '../../../shared/jsonObject.ts';
import type { JobContext } from '../engineProgram.ts';
import { eventsOf } from '../eventsOf.ts';
import { toFunctions, toHistory } from './history.ts';
import {
  chooseTemplate,
  isModelLoaded,
  knowsTools,
  loadModel,
  type LoadedModel,
} from './loadModel.ts';

export interface AnswerParams {
  path: string;
  settings: LocalModelSettings;
  request: ModelRequest;
}

/** An error loses its class on the way to the server. */
export type AnswerOutcome =
  | { failure?: undefined }
  | {
      failure: Pick<ModelError, 'message' | 'kind' | 'details'>;
      /** The model is in memory all the same. */
      isLoaded: boolean;
    };

/** How many tokens a model may spend on thinking; without a wish most of its context. */
const thinkingBudgets: Record<string, number> = {
  off: 0,
  low: 1_000,
  medium: 4_000,
  high: 12_000,
  max: Infinity,
};

/** Room that the engine needs behind the last token. */
const MARGIN = 8;
const SIGN_OF_LIFE_MS = 10_000;

/** The model has one memory, so answers wait for each other. */
let last: Promise<unknown> | undefined;

/**
 * The caller gets `outcome` with its errors, while the queue holds `settled`, which cannot reject.
 * So a failed answer neither blocks nor fails the one behind it.
 */
export function answer(
  params: AnswerParams,
  context: JobContext<ModelEvent>,
): Promise<AnswerOutcome> {
  if (last) context.emit({ type: 'progress', text: '模型正在回答另一个对话，随后轮到这里…' });
  const outcome = Promise.resolve(last).then(() => answerNow(params, context));
  const settled = outcome
    .catch(() => undefined)
    .then(() => {
      // Only the newest entry may clear the queue. If A ends while B waits, `last` is already B's
      // promise; clearing it would let a third request run beside B.
      if (last === settled) last = undefined;
    });
  last = settled;
  return outcome;
}

async function answerNow(
  { path, settings, request }: AnswerParams,
  { signal, emit }: JobContext<ModelEvent>,
): Promise<AnswerOutcome> {
  // A request cancelled while it waited for its turn ends here, before a model is loaded for it.
  signal.throwIfAborted();
  try {
    const loaded = await loadModel(path, settings, signal);
    const template = chooseTemplate(loaded, settings);
    const plain = withThinkTags(engineOf(loaded, template, settings));
    const { toolCalling } = settings;
    // With `auto` the template decides; of the other values only `force_native` keeps native
    // calls, and the rest describe tools as text.
    const isNative = toolCalling === 'auto' ? knowsTools(template) : toolCalling === 'force_native';
    const engine = isNative ? plain : withToolsAsText(plain);
    for await (const event of engine.stream(request, signal)) emit(event);
    return {};
  } catch (error) {
    if (!(error instanceof ModelError)) throw error;
    const { message, kind, details } = error;
    return { failure: { message, kind, details }, isLoaded: isModelLoaded() };
  }
}

function engineOf(
  loaded: LoadedModel,
  template: ChatWrapper,
  settings: LocalModelSettings,
): ModelEngine {
  return {
    stream: (request, signal) =>
      eventsOf((emit) => generate(loaded, template, settings, request, { signal, emit })),
  };
}

async function generate(
  { model, sequence, contextSize }: LoadedModel,
  template: ChatWrapper,
  settings: LocalModelSettings,
  request: ModelRequest,
  { signal, emit }: JobContext<ModelEvent>,
): Promise<void> {
  const chatHistory = toHistory(request);
  // Undefined instead of an empty object, so that without tools neither the template nor the chat
  // receives function options.
  const functions = request.tools.length > 0 ? toFunctions(request) : undefined;
  // Renders the prompt with the same history, functions and `documentFunctionParams` as the
  // generation below, so that the count fits what the model will read.
  const state = template.generateContextState({
    chatHistory,
    documentFunctionParams: false,
    ...(functions && { availableFunctions: functions }),
  });
  // The engine would cut a longer conversation without a word.
  const inputTokens = state.contextText.tokenize(model.tokenizer).length;
  // With a context of 4096 and 4000 tokens of input, 88 remain for the answer; from 4088 on none
  // remain and the request fails.
  const room = contextSize - inputTokens - MARGIN;
  if (room <= 0) {
    throw new ModelError(
      `对话和助手的说明共 ${inputTokens} 个 token，超出了模型的上下文（${contextSize}）。请在模型设置中增大上下文，或换用其他模型。`,
      'context',
      { contextLimit: contextSize },
    );
  }
  // Limits that are unset or 0 do not count. `room` is above 0 here, so the minimum taken below
  // has at least one value: room 88, a request for 50 and a setting of 0 give 50.
  const limits = [room, request.maxTokens, settings.maxOutputTokens].filter((limit) => limit);
  // Without a wish the effort is an empty string, which has no entry in the table; no budget is
  // passed then, and the engine's default applies.
  const effort = settings.enableThinking ? (request.thinkingEffort ?? '') : 'off';
  const thoughtTokens = thinkingBudgets[effort];
  // The meter belongs to the sequence and runs on across answers, so this answer's output is the
  // difference from here.
  const before = sequence.tokenMeter.getState();
  const chat = new LlamaChat({ contextSequence: sequence, chatWrapper: template });
  emit({ type: 'progress', text: '正在阅读对话…' });
  const started = performance.now();
  // Without a graphics card a long conversation, or a long call of a tool, takes minutes.
  const signOfLife = setInterval(() => {
    const seconds = Math.round((performance.now() - started) / 1_000);
    emit({ type: 'progress', text: `模型仍在工作（已 ${seconds} 秒）…` });
  }, SIGN_OF_LIFE_MS);
  // The tool call being written last, with the characters of its parameters so far; needed if the
  // limit cuts it off.
  let latest: { callIndex: number; functionName: string; written: number } | undefined;
  try {
    const { functionCalls, metadata } = await chat.generateResponse(chatHistory, {
      signal,
      maxTokens: Math.min(...(limits as number[])),
      ...(functions && {
        functions,
        documentFunctionParams: false,
        onFunctionCallParamsChunk({ callIndex, functionName, paramsChunk }) {
          // Another index starts again at 0: chunks of 5 and 7 characters for call 0 make 12, then
          // 3 for call 1 make 3.
          const before = latest?.callIndex === callIndex ? latest.written : 0;
          latest = { callIndex, functionName, written: before + paramsChunk.length };
        },
      }),
      ...samplingOf(settings, request.temperature),
      ...(thoughtTokens !== undefined && { budgets: { thoughtTokens } }),
      onResponseChunk: ({ text, segmentType }) => {
        // From the first chunk on the output itself shows progress. Parameters of a tool call do
        // not come through here and leave the timer running.
        clearInterval(signOfLife);
        if (text) emit({ type: segmentType ? 'thinking' : 'text', text });
      },
    });
    const nameOf = toolNameReader(request.tools);
    const calls: readonly { functionName: string; params: unknown }[] = functionCalls ?? [];
    for (const { functionName, params } of calls) {
      const input = isObject(params) ? params : {};
      emit({ type: 'tool_call', id: randomUUID(), name: nameOf(functionName), input });
    }
    const isCut = metadata.stopReason === 'maxTokens';
    // The limit struck inside a call, so no finished one was returned. It is still reported, with
    // empty input and the number of characters written before the cut.
    if (isCut && latest && calls.length === 0) {
      const { functionName, written: cutAfter } = latest;
      const name = nameOf(functionName);
      emit({ type: 'tool_call', id: randomUUID(), name, input: {}, cutAfter });
    }
    const { usedOutputTokens } = sequence.tokenMeter.diff(before);
    emit({ type: 'usage', usage: { inputTokens, outputTokens: usedOutputTokens } });
    const stopped = calls.length > 0 ? 'tool_calls' : 'stop';
    // A cut takes precedence: the reason is `length` even when finished calls were emitted.
    emit({ type: 'end', reason: isCut ? 'length' : stopped });
  } finally {
    clearInterval(signOfLife);
    // The sequence belongs to the loaded model and must survive this chat for the next answer.
    chat.dispose({ disposeSequence: false });
  }
}

function samplingOf(settings: LocalModelSettings, wanted: number | undefined) {
  const { sampling, repeatPenalty, repeatLastN, frequencyPenalty, presencePenalty } = settings;
  // The engine has no Mirostat; it samples with the usual temperature instead.
  const chosen =
    sampling.type === 'Temperature'
      ? { minP: sampling.minP, topK: sampling.topK, topP: sampling.topP }
      : {};
  const usual = { Greedy: 0, MirostatV2: 0.8 };
  const temperature = sampling.type === 'Temperature' ? sampling.temperature : usual[sampling.type];
  // Greedy sampling draws nothing at random, so it needs no seed. For the others a seed of 0 is
  // kept; only a missing one is left out.
  const seed = sampling.type === 'Greedy' ? null : sampling.seed;
  // The request's temperature wins over the settings, 0 included; a request for 0.7 thus also
  // replaces the 0 of `Greedy`.
  return {
    temperature: wanted ?? temperature,
    ...chosen,
    ...(seed != null && { seed }),
    repeatPenalty: {
      penalty: repeatPenalty,
      lastTokens: repeatLastN,
      frequencyPenalty,
      presencePenalty,
    },
  };
}
