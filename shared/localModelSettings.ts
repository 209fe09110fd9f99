/** How one downloaded model is run. Null leaves the choice to the engine. */
export interface LocalModelSettings {
  backendId?: string | null | undefined;
  contextSize?: number | null | undefined;
  maxOutputTokens?: number | null | undefined;
  draftModel?: string | null | undefined;
  sampling: LocalSampling;
  repeatPenalty: number;
  repeatLastN: number;
  frequencyPenalty: number;
  presencePenalty: number;
  nBatch?: number | null | undefined;
  nGpuLayers?: number | null | undefined;
  useMlock: boolean;
  flashAttention?: boolean | null | undefined;
  nThreads?: number | null | undefined;
  toolCalling: 'auto' | 'force_native' | 'force_emulated';
  chatTemplate: LocalChatTemplate;
  enableThinking: boolean;
  visionCapable: boolean;
  imageTokenEstimate: number;
  mmprojSizeBytes: number;
}

type Seed = number | null | undefined;

export type LocalSampling =
  | { type: 'Greedy' }
  | {
      type: 'Temperature';
      temperature: number;
      topK: number;
      topP: number;
      minP: number;
      seed?: Seed;
    }
  | { type: 'MirostatV2'; tau: number; eta: number; seed?: Seed };

export type LocalChatTemplate =
  | { type: 'embedded' }
  | { type: 'builtin'; name: string }
  | { type: 'custom_inline'; template: string };

/** What each way of sampling starts with. */
export const freshSampling = {
  Greedy: { type: 'Greedy' },
  Temperature: {
    type: 'Temperature',
    temperature: 0.8,
    topK: 40,
    topP: 0.95,
    minP: 0.05,
    seed: null,
  },
  MirostatV2: { type: 'MirostatV2', tau: 5, eta: 0.1, seed: null },
} as const satisfies { [Type in LocalSampling['type']]: LocalSampling };

export const defaultLocalModelSettings: LocalModelSettings = {
  backendId: null,
  contextSize: null,
  maxOutputTokens: null,
  draftModel: null,
  sampling: freshSampling.Temperature,
  repeatPenalty: 1,
  repeatLastN: 64,
  frequencyPenalty: 0,
  presencePenalty: 0,
  nBatch: null,
  nGpuLayers: null,
  useMlock: false,
  flashAttention: null,
  nThreads: null,
  toolCalling: 'auto',
  chatTemplate: { type: 'embedded' },
  enableThinking: true,
  visionCapable: false,
  imageTokenEstimate: 256,
  mmprojSizeBytes: 0,
};
