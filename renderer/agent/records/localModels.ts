/*
 * Checks what the agent reports about dictation providers, local models and their downloads before
 * screens read it. Smaller records such as `downloadState`, `samplingConfig` and `ggufFile` are
 * nested in the exported ones, so one bad inner field fails the whole outer record. Plain objects
 * drop fields they do not list, so a new field of the agent reaches the window only once it is
 * added here. The exported types are inferred from the schemas and describe the data after
 * defaults are filled in.
 */
import { count, optionalCount, optionalText, z } from './zod.ts';

export const dictationProviderStatus = z.object({
  configured: z.boolean(),
  host: optionalText,
  description: z.string(),
  usesProviderConfig: z.boolean(),
  settingsPath: optionalText,
  configKey: optionalText,
  modelConfigKey: optionalText,
  defaultModel: optionalText,
  selectedModel: optionalText,
  availableModels: z
    .array(z.object({ id: z.string(), label: z.string(), description: z.string() }))
    .default([]),
});
export type DictationProviderStatus = z.infer<typeof dictationProviderStatus>;

export const dictationModel = z.object({
  id: z.string(),
  label: z.string(),
  description: z.string(),
  sizeMb: count,
  downloaded: z.boolean(),
  downloadInProgress: z.boolean(),
  recommended: z.boolean(),
});
export type DictationModel = z.infer<typeof dictationModel>;

/**
 * Both byte numbers must be present and whole, so an unknown total cannot be sent as null.
 * `progressPercent` has no range check.
 */
export const dictationDownloadProgress = z.object({
  bytesDownloaded: count,
  totalBytes: count,
  progressPercent: z.number(),
  status: z.string(),
  error: optionalText,
});
export type DictationDownloadProgress = z.infer<typeof dictationDownloadProgress>;

/**
 * `type` selects the branch and is case-sensitive. Fields of another branch are dropped: `{ type:
 * 'Greedy', temperature: 1 }` becomes `{ type: 'Greedy' }`.
 */
const samplingConfig = z.discriminatedUnion('type', [
  z.object({ type: z.literal('Greedy') }),
  z.object({
    type: z.literal('Temperature'),
    temperature: z.number(),
    topK: z.int(),
    topP: z.number(),
    minP: z.number(),
    seed: optionalCount,
  }),
  z.object({
    type: z.literal('MirostatV2'),
    tau: z.number(),
    eta: z.number(),
    seed: optionalCount,
  }),
]);

const chatTemplateChoice = z.discriminatedUnion('type', [
  z.object({ type: z.literal('embedded') }),
  z.object({ type: z.literal('builtin'), name: z.string() }),
  z.object({ type: z.literal('custom_inline'), template: z.string() }),
]);

/**
 * Defaults stand in for a missing field only; a null `sampling` or `chatTemplate` fails.
 * `Math.fround(0.8)` gives 0.800000011920929, so a plain 0.8 would not equal the agent's number.
 * `repeatLastN` and `nThreads` may be negative, while the fields built on `count` refuse -1.
 */
export const localModelSettings = z.object({
  backendId: optionalText,
  contextSize: optionalCount,
  maxOutputTokens: optionalCount,
  draftModel: optionalText,
  // The agent's defaults are single-precision numbers; these are their exact values.
  sampling: samplingConfig.default({
    type: 'Temperature',
    temperature: Math.fround(0.8),
    topK: 40,
    topP: Math.fround(0.95),
    minP: Math.fround(0.05),
  }),
  repeatPenalty: z.number(),
  repeatLastN: z.int(),
  frequencyPenalty: z.number(),
  presencePenalty: z.number(),
  nBatch: optionalCount,
  nGpuLayers: optionalCount,
  useMlock: z.boolean(),
  flashAttention: z.boolean().nullish(),
  nThreads: z.int().nullish(),
  toolCalling: z.enum(['auto', 'force_native', 'force_emulated']).default('auto'),
  chatTemplate: chatTemplateChoice.default({ type: 'embedded' }),
  enableThinking: z.boolean(),
  visionCapable: z.boolean(),
  imageTokenEstimate: count,
  mmprojSizeBytes: count,
});
export type LocalModelSettings = z.infer<typeof localModelSettings>;

/**
 * The numbers are not tied to `state`: a 'Downloading' record without any of them is valid, so
 * readers must cope with their absence.
 */
const downloadState = z.object({
  state: z.enum(['NotDownloaded', 'Downloading', 'Downloaded']),
  progressPercent: z.number().nullish(),
  bytesDownloaded: optionalCount,
  totalBytes: optionalCount,
  speedBps: optionalCount,
});

export const localModelEntry = z.object({
  id: z.string(),
  repoId: z.string(),
  filename: z.string(),
  quantization: z.string(),
  sizeBytes: count,
  status: downloadState,
  recommended: z.boolean(),
  isLoaded: z.boolean(),
  settings: localModelSettings,
  visionCapable: z.boolean(),
  mmprojStatus: downloadState.nullish(),
});
export type LocalModelEntry = z.infer<typeof localModelEntry>;

/**
 * Unlike `state` in `downloadState`, `status` is free text here, so a reader needs a branch for
 * words it does not know.
 */
export const localDownloadProgress = z.object({
  modelId: z.string(),
  status: z.string(),
  bytesDownloaded: count,
  totalBytes: count,
  progressPercent: z.number(),
  speedBps: optionalCount,
  etaSeconds: optionalCount,
  error: optionalText,
  taskExited: z.boolean(),
});
export type LocalDownloadProgress = z.infer<typeof localDownloadProgress>;

const ggufFile = z.object({
  filename: z.string(),
  sizeBytes: count,
  quantization: z.string(),
  downloadUrl: z.string(),
});

/**
 * `qualityRank` is a whole number from 0 to 255; 256 or 1.5 fails. `supported: false` does not
 * guarantee an `unsupportedReason`.
 */
export const modelVariant = z.object({
  variantId: z.string(),
  label: z.string(),
  backendId: z.string(),
  format: z.string(),
  modelId: z.string(),
  downloadId: z.string(),
  sizeBytes: count,
  filename: optionalText,
  downloadUrl: optionalText,
  description: z.string(),
  qualityRank: count.max(255),
  sharded: z.boolean(),
  supported: z.boolean(),
  unsupportedReason: optionalText,
});
export type ModelVariant = z.infer<typeof modelVariant>;

/**
 * A missing list becomes empty, but null fails, and so does the whole model when one of its
 * variants is invalid.
 */
export const huggingFaceModel = z.object({
  repoId: z.string(),
  author: z.string(),
  modelName: z.string(),
  downloads: count,
  ggufFiles: z.array(ggufFile).default([]),
  variants: z.array(modelVariant).default([]),
});
export type HuggingFaceModel = z.infer<typeof huggingFaceModel>;
