/*
 * Passes dictation requests from the renderer to the agent over the shared client. The provider
 * statuses are the one answer kept here: reading them fills a store that screens can watch, while
 * transcripts, model lists and download progress go straight back to the caller. A model download
 * is started, watched, cancelled and deleted by the same model id.
 */
import { createStore } from '../../lib/store.ts';
import { getAcpClient } from '../connection/acpConnection.ts';
import type {
  DictationDownloadProgress,
  DictationModel,
  DictationProviderStatus,
} from '../records/localModels.ts';

/** Keys of the agent's configuration. */
export const DICTATION_PROVIDER = 'voice_dictation_provider';
export const PREFERRED_MICROPHONE = 'voice_dictation_preferred_mic';
export const LOCAL_WHISPER_MODEL = 'LOCAL_WHISPER_MODEL';

type DictationProviders = Readonly<Record<string, DictationProviderStatus>>;

/** Who can turn speech into text, as last read; nothing until then. */
export const dictationProviders = createStore<DictationProviders | undefined>(undefined);

let reading: Promise<DictationProviders> | undefined;

/** Reads the providers anew. Callers that ask at the same time share one answer. */
export function getDictationConfig(): Promise<DictationProviders> {
  // The promise is kept before anything is awaited, so a second call made meanwhile finds it and
  // sends no request of its own. It is dropped after success and failure alike; otherwise one
  // failed read would be handed to later callers too.
  reading ??= getAcpClient()
    .then(({ nimbrel }) => nimbrel.dictationConfig_unstable({}))
    .then(({ providers }) => {
      // The store is filled before the promise settles, so a caller that has awaited it finds the
      // same providers there.
      dictationProviders.set(providers);
      return providers;
    })
    .finally(() => (reading = undefined));
  return reading;
}

/** `audio` is a sound file as base64 text. */
export async function transcribeDictation(
  audio: string,
  mimeType: string,
  provider: string,
): Promise<string> {
  const { nimbrel } = await getAcpClient();
  return (await nimbrel.dictationTranscribe_unstable({ audio, mimeType, provider })).text;
}

export async function listDictationModels(): Promise<readonly DictationModel[]> {
  const { nimbrel } = await getAcpClient();
  return (await nimbrel.dictationModelsList_unstable({})).models;
}

export async function downloadDictationModel(modelId: string): Promise<void> {
  const { nimbrel } = await getAcpClient();
  await nimbrel.dictationModelsDownload_unstable({ modelId });
}

export async function getDictationModelDownloadProgress(
  modelId: string,
): Promise<DictationDownloadProgress | null> {
  const { nimbrel } = await getAcpClient();
  // An answer without progress becomes null, so callers have one empty value to test for.
  return (await nimbrel.dictationModelsDownloadProgress_unstable({ modelId })).progress ?? null;
}

export async function cancelDictationModelDownload(modelId: string): Promise<void> {
  const { nimbrel } = await getAcpClient();
  await nimbrel.dictationModelsCancel_unstable({ modelId });
}

export async function deleteDictationModel(modelId: string): Promise<void> {
  const { nimbrel } = await getAcpClient();
  await nimbrel.dictationModelsDelete_unstable({ modelId });
}
