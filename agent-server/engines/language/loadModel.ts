import { availableParallelism } from 'node:os';
import {
  getLlama,
  JinjaTemplateChatWrapper,
  LlamaLogLevel,
  resolveChatWrapper,
  specializedChatWrapperTypeNames,
  type ChatWrapper,
  type LlamaContextSequence,
  type LlamaModel,
} from 'node-llama-cpp';
import type { LocalModelSettings } from '../../../shared/localModelSettings.ts';
import { ModelError } from '../../contracts.ts';

/** More would take more memory than most computers have. */
const USUAL_CONTEXT = 32_768;
/** The engine has its own name for this template; everybody else calls it so. */
const CHAT_ML = 'chatml';

/**
 * The threads of an answer wait for the slowest one in a loop. With one for each core, any other
 * work on the computer holds all of them up: reading a prompt then took ten times as long.
 */
const USUAL_THREADS = Math.max(1, Math.floor(availableParallelism() / 2));

export interface LoadedModel {
  model: LlamaModel;
  sequence: LlamaContextSequence;
  contextSize: number;
  /** Working out a template takes half a second. */
  templates: Map<string, ChatWrapper>;
}

let loaded: { key: string; model: LoadedModel } | undefined;

export const isModelLoaded = (): boolean => loaded !== undefined;

/** The model stays in memory for the next answer, unless settings changed that need a new start. */
export async function loadModel(
  path: string,
  settings: LocalModelSettings,
  signal: AbortSignal,
): Promise<LoadedModel> {
  const { contextSize, nBatch, nGpuLayers, useMlock, flashAttention, nThreads } = settings;
  const key = JSON.stringify([contextSize, nBatch, nGpuLayers, useMlock, flashAttention, nThreads]);
  if (loaded?.key === key) return loaded.model;
  await loaded?.model.model.dispose();
  loaded = undefined;
  const llama = await getLlama({
    build: 'never',
    skipDownload: true,
    logLevel: LlamaLogLevel.error,
  }).catch((cause: unknown) => {
    throw new ModelError(`这台电脑不能运行本机模型：${reasonOf(cause)}`, 'other');
  });
  try {
    const model = await llama.loadModel({
      modelPath: path,
      useMlock,
      loadSignal: signal,
      ...(nGpuLayers != null && { gpuLayers: nGpuLayers }),
    });
    const context = await model.createContext({
      contextSize: contextSize || { max: Math.min(USUAL_CONTEXT, model.trainContextSize) },
      createSignal: signal,
      ...(nBatch && { batchSize: nBatch }),
      threads: nThreads || USUAL_THREADS,
      ...(flashAttention != null && { flashAttention }),
    });
    const sequence = context.getSequence();
    const { contextSize: size } = context;
    loaded = { key, model: { model, sequence, contextSize: size, templates: new Map() } };
    return loaded.model;
  } catch (cause) {
    signal.throwIfAborted();
    throw new ModelError(explain(cause), 'other');
  }
}

function reasonOf(cause: unknown): string {
  return cause instanceof Error ? cause.message : String(cause);
}

function explain(cause: unknown): string {
  const reason = reasonOf(cause);
  if (/memory|vram/i.test(`${reason} ${cause instanceof Error ? cause.name : ''}`)) {
    return '内存不足，无法加载这个模型。请关闭其他程序、在模型设置中减小上下文，或换用更小的模型。';
  }
  return '这个模型文件无法加载：它可能已损坏，或不受本机引擎支持。可以在“设置 → 本地推理”中删除后重新下载。';
}

export async function listTemplates(): Promise<string[]> {
  return specializedChatWrapperTypeNames.map((name) => (name === 'chatML' ? CHAT_ML : name));
}

export function chooseTemplate(
  { model, templates }: LoadedModel,
  settings: LocalModelSettings,
): ChatWrapper {
  const key = JSON.stringify([settings.chatTemplate, settings.enableThinking]);
  const template = templates.get(key) ?? makeTemplate(model, settings);
  templates.set(key, template);
  return template;
}

function makeTemplate(
  model: LlamaModel,
  { chatTemplate, enableThinking }: LocalModelSettings,
): ChatWrapper {
  const reasoning = enableThinking ? {} : { reasoning: false };
  if (chatTemplate.type === 'custom_inline' && chatTemplate.template.trim() !== '') {
    try {
      const { template } = chatTemplate;
      return new JinjaTemplateChatWrapper({ template, tokenizer: model.tokenizer, ...reasoning });
    } catch (cause) {
      throw new ModelError(`模型设置中的对话模板无法使用：${reasonOf(cause)}`, 'other');
    }
  }
  const wanted = chatTemplate.type === 'builtin' ? chatTemplate.name : undefined;
  const type = specializedChatWrapperTypeNames.find(
    (name) => name === (wanted === CHAT_ML ? 'chatML' : wanted),
  );
  const customWrapperSettings = { jinjaTemplate: reasoning };
  return resolveChatWrapper(model, { customWrapperSettings, ...(type && { type }) });
}

/** Whether the template has a form of its own for calling tools. */
export function knowsTools(template: ChatWrapper): boolean {
  if (template instanceof JinjaTemplateChatWrapper) return template.usingJinjaFunctionCallTemplate;
  return !['ChatML', 'General'].includes(template.wrapperName);
}
