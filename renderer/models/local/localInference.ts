import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import {
  cancelLocalModelDownload,
  deleteLocalInferenceModel,
  downloadLocalInferenceModel,
  evictLocalInferenceModel,
  getLocalModelDownloadProgress,
  listLocalInferenceModels,
  type LocalModelDownloadRequest,
} from '../../agent/providers/localModels.ts';
import { acpSaveDefaults } from '../../agent/providers/providers.ts';
import type { LocalDownloadProgress, LocalModelEntry } from '../../agent/records/localModels.ts';
import { createStore } from '../../lib/store.ts';
import { defaultModel, refreshCurrentModelAndProvider } from '../modelAndProvider.ts';

const POLL_MS = 1_000;
export const LOCAL_PROVIDER = 'local';

type Downloads = Readonly<Record<string, LocalDownloadProgress>>;

/** The models as last listed; nothing until then. */
export const localModels = createStore<readonly LocalModelEntry[] | undefined>(undefined);
/** The downloads that run or that ended without a model, until they are dismissed. */
export const localDownloads = createStore<Downloads>({});
/** What went wrong last; empty after the next success. */
export const localFailure = createStore('');

const requests = new Map<string, LocalModelDownloadRequest>();
const polled = new Set<string>();

function note(id: string, progress?: LocalDownloadProgress): void {
  const { [id]: _before, ...others } = localDownloads.get();
  localDownloads.set(progress ? { ...others, [id]: progress } : others);
}

/** Tells of a failure until the next attempt. */
async function attempt(failed: string, work: () => Promise<unknown>): Promise<void> {
  localFailure.set('');
  try {
    await work();
  } catch (error) {
    console.error(failed, error);
    localFailure.set(getErrorMessage(error));
  }
}

/** Lists the models anew and follows what is being downloaded, whoever started it. */
export async function reloadLocalModels(): Promise<readonly LocalModelEntry[] | undefined> {
  try {
    const models = await listLocalInferenceModels();
    localModels.set(models);
    for (const { id, status } of models) {
      if (status.state === 'Downloaded') dismissDownload(id);
      // A download that was left half-way shows its card again.
      else if (status.state === 'Downloading' || !localDownloads.get()[id]) {
        void pollLocalModelDownload(id);
      }
    }
    return models;
  } catch (error) {
    console.error('Failed to load models:', error);
    localFailure.set(getErrorMessage(error));
    return undefined;
  }
}

/** Goes on until the download has ended, also while nobody looks or the connection is lost. */
export async function pollLocalModelDownload(id: string): Promise<void> {
  if (polled.has(id)) return;
  polled.add(id);
  let progress: LocalDownloadProgress | null | undefined;
  for (;;) {
    try {
      progress = await getLocalModelDownloadProgress(id);
      if (progress?.status !== 'downloading') break;
      note(id, progress);
    } catch (error) {
      // A computer that wakes up has no connection for a while.
      console.warn('Failed to read the progress of a download:', error);
    }
    await new Promise((resolve) => setTimeout(resolve, POLL_MS));
  }
  polled.delete(id);
  const isDone = progress?.status === 'completed';
  if (progress && !isDone) note(id, progress);
  // Another window may have cancelled it.
  else if (isDone || localDownloads.get()[id]?.status === 'downloading') note(id);
  await reloadLocalModels();
  if (isDone) await chooseLocalModel(id);
}

export function chooseLocalModel(id: string): Promise<void> {
  return attempt('Failed to select model:', async () => {
    await acpSaveDefaults(LOCAL_PROVIDER, id);
    await refreshCurrentModelAndProvider();
  });
}

export function followDownload(id: string, request: LocalModelDownloadRequest): void {
  requests.set(id, request);
  void pollLocalModelDownload(id);
  void reloadLocalModels();
}

export function cancelDownload(id: string): Promise<void> {
  return attempt('Failed to cancel download:', async () => {
    await cancelLocalModelDownload(id);
    const known = localDownloads.get()[id];
    if (known) note(id, { ...known, status: 'cancelled', error: null });
    await reloadLocalModels();
  });
}

export function dismissDownload(id: string): void {
  note(id);
  requests.delete(id);
}

/** This also frees the disk of what had arrived. */
export function discardDownload(id: string): Promise<void> {
  const isLeft = localDownloads.get()[id]?.status === 'failed';
  dismissDownload(id);
  return attempt('Failed to discard download:', async () => {
    if (isLeft) await cancelLocalModelDownload(id);
  });
}

export function retryDownload(id: string): Promise<void> {
  return attempt('Failed to retry download:', async () => {
    const request = requests.get(id) ?? { spec: id };
    const modelId = await downloadLocalInferenceModel(request);
    dismissDownload(id);
    followDownload(modelId, request);
  });
}

export function deleteModel(id: string): Promise<void> {
  return attempt('Failed to delete model:', async () => {
    await deleteLocalInferenceModel(id);
    const models = await reloadLocalModels();
    const { provider, model } = defaultModel.get();
    if (provider !== LOCAL_PROVIDER || model !== id) return;
    const next = models?.find((one) => one.id !== id && one.status.state === 'Downloaded');
    if (next) await chooseLocalModel(next.id);
  });
}

export function evictModel(id: string): Promise<void> {
  return attempt('Failed to evict model:', async () => {
    await evictLocalInferenceModel(id);
    await reloadLocalModels();
  });
}
