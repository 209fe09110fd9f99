/*
 * Gives a model's description for display: a text found by its base id, followed by a line on how
 * it deals with video, or one general sentence for an unlisted model.
 */
import { toBaseCloudModelId } from '../../../shared/cloudModels.ts';

/**
 * Keys are base ids; a key with a variant's ending would not be found.
 */
const cloudModelDescriptions = new Map([
  ['gpt-6.3-astra', '擅长复杂推理、编程和多步执行，适合核对长报告、排查问题。'],
  ['gpt-6.2-astra', '适合长文档研读、多源证据对照和复杂代码修改。'],
  ['gpt-6.2-sol', 'OpenAI 日常办公和编程模型，适合改稿、整理表格和代码审查。'],
  ['nemotron-3-ultra-550b-a55b', 'NVIDIA 长上下文推理，适合拆解任务、多工具协作和代码分析。'],
  ['gemini-3.8-flash', '注重响应速度，适合提取信息、快速摘要和高频问答。'],
  ['gemini-4-hydrogen', '擅长图文、视频和长资料分析，适合复盘镜头、定位操作步骤。'],
  ['gemini-4-carbon', '擅长高难度推理，适合科学计算、复杂工程与多步核查。'],
  ['gemini-4-neon', '兼顾速度和推理深度，适合长报告、跨文档研究和多步协作。'],
  ['claude-fable-5-2', '面向高难度推理和长任务，适合多轮调查与反复论证。'],
  ['claude-fable-5-1', '适合多步研究、梳理论据和组织长篇内容。'],
  ['claude-opus-5-5', '适合持续执行的编程与知识工作，如跨文件改造和深度研究。'],
  ['claude-opus-5', '适合复杂方案设计、代码审查和多步骤规划。'],
  ['claude-sonnet-5-5', '兼顾速度和分析能力，适合文档编辑、数据分析和编程协作。'],
  ['claude-sonnet-5', '适合日常长文写作、资料整理与代码修改。'],
  ['claude-haiku-5-5', '低延迟，适合批量分类、字段提取和请求分流。'],
]);

/**
 * Expects a base id. The last line holds for every listed model that no case above names.
 */
function describeVideoInput(id: string): string {
  if (id.startsWith('gemini-4-')) return '视频理解 · 可直接读取原片，超限时按需取帧。';
  if (id === 'nemotron-3-ultra-550b-a55b') return '视频 · 可用本地语音转写，不读取画面。';
  if (id === 'gemini-3.8-flash') return '视频 · 当前通道未启用原片输入。';
  return '视频理解 · 通过本地工具按需取帧、转写。';
}

/**
 * A variant shares its base model's text. An unlisted id gets no video line, as nothing is known
 * of its input.
 */
export function describeCloudModel(id: string): string {
  const base = toBaseCloudModelId(id);
  const text = cloudModelDescriptions.get(base);
  return text
    ? `${text} ${describeVideoInput(base)}`
    : '通用对话模型，可用于问答、写作和整理资料。';
}
