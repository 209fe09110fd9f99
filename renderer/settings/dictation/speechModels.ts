import {
  cancelDictationModelDownload,
  deleteDictationModel,
  downloadDictationModel,
  getDictationModelDownloadProgress,
  listDictationModels,
} from '../../agent/providers/dictation.ts';
import type { DictationDownloadProgress, DictationModel } from '../../agent/records/localModels.ts';
import { createStore } from '../../lib/store.ts';

const POLL_MS = 500;

/** The models as last listed; nothing until then. */
export const speechModels = createStore<readonly DictationModel[] | undefined>(undefined);

/** How the downloads stand that run or have failed, by model. */
export const speechDownloads = createStore<Readonly<Record<string, DictationDownloadProgress>>>({});

const followed = new Set<string>();

/** Lists the models and follows what is being downloaded, whoever started it. */
export async function loadSpeechModels(): Promise<void> {
  const models = await listDictationModels();
  speechModels.set(models);
  for (const { id, downloadInProgress } of models) if (downloadInProgress) void follow(id);
}

function note(id: string, progress: DictationDownloadProgress | null): void {
  const { [id]: _before, ...others } = speechDownloads.get();
  speechDownloads.set(progress ? { ...others, [id]: progress } : others);
}

/** Goes on until the download has ended, also while nobody looks or the connection is lost. */
async function follow(id: string): Promise<void> {
  if (followed.has(id)) return;
  followed.add(id);
  let isRunning = true;
  while (isRunning) {
    try {
      const progress = await getDictationModelDownloadProgress(id);
      note(id, progress);
      isRunning = progress?.status === 'downloading';
    } catch {
      // A computer that wakes up has no connection for a while.
    }
    if (isRunning) await new Promise((resolve) => setTimeout(resolve, POLL_MS));
  }
  followed.delete(id);
  await loadSpeechModels().catch((error: unknown) => {
    console.error('Failed to load the speech models:', error);
  });
}

export async function downloadSpeechModel(id: string): Promise<void> {
  await downloadDictationModel(id);
  await loadSpeechModels();
}

export async function cancelSpeechDownload(id: string): Promise<void> {
  await cancelDictationModelDownload(id);
  note(id, null);
  await loadSpeechModels();
}

export async function deleteSpeechModel(id: string): Promise<void> {
  await deleteDictationModel(id);
  note(id, null);
  await loadSpeechModels();
}
