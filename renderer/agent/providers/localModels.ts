/*
 * Passes the management of models that run locally to the agent: finding them on the hub,
 * downloading, evicting, deleting and changing their settings. Each function gets the client,
 * sends one request and unwraps the part of the answer that callers need. Nothing is cached here,
 * so a screen that wants to follow a download has to ask for its progress repeatedly.
 */
import { type NimbrelAcpClient } from '../connection/agentMethods.ts';
import { getAcpClient } from '../connection/acpConnection.ts';
import type {
  HuggingFaceModel,
  LocalDownloadProgress,
  LocalModelEntry,
  LocalModelSettings,
} from '../records/localModels.ts';

export interface LocalModelDownloadRequest {
  /** A repository of the model hub, or a model's id. */
  spec: string;
  backendId?: string;
  variantId?: string;
}

/**
 * Taken from the client's own method, so this type follows when the shape of that answer changes.
 */
export type RepoVariants = Awaited<
  ReturnType<NimbrelAcpClient['localInferenceHuggingfaceRepoVariants_unstable']>
>;

/**
 * Asks for the client on each call instead of holding one, so a client from an earlier connection
 * is not kept here.
 */
const client = async (): Promise<NimbrelAcpClient> => (await getAcpClient()).nimbrel;

export async function listLocalInferenceModels(): Promise<readonly LocalModelEntry[]> {
  return (await (await client()).localInferenceModelsList_unstable({})).models;
}

export async function downloadLocalInferenceModel(
  request: LocalModelDownloadRequest,
): Promise<string> {
  // The answered id can differ from `spec`, which may name a repository. Progress, cancelling and
  // deleting take a model id, so callers should keep this one.
  return (await (await client()).localInferenceModelsDownload_unstable(request)).modelId;
}

export async function getLocalModelDownloadProgress(
  modelId: string,
): Promise<LocalDownloadProgress | null> {
  const answer = await (await client()).localInferenceModelsDownloadProgress_unstable({ modelId });
  // Null stands for an answer that carries no progress.
  return answer.progress ?? null;
}

export async function cancelLocalModelDownload(modelId: string): Promise<void> {
  await (await client()).localInferenceModelsDownloadCancel_unstable({ modelId });
}

export async function deleteLocalInferenceModel(modelId: string): Promise<void> {
  await (await client()).localInferenceModelsDelete_unstable({ modelId });
}

export async function evictLocalInferenceModel(modelId: string): Promise<void> {
  await (await client()).localInferenceModelsEvict_unstable({ modelId });
}

export async function readLocalModelSettings(modelId: string): Promise<LocalModelSettings> {
  return (await (await client()).localInferenceModelsSettingsRead_unstable({ modelId })).settings;
}

export async function updateLocalModelSettings(
  modelId: string,
  settings: LocalModelSettings,
): Promise<LocalModelSettings> {
  const params = { modelId, settings };
  // Returns the settings as the agent reports them after the update, not the object that was
  // passed in.
  return (await (await client()).localInferenceModelsSettingsUpdate_unstable(params)).settings;
}

export async function searchHuggingFaceModels(
  query: string,
  limit: number,
): Promise<readonly HuggingFaceModel[]> {
  const found = await (await client()).localInferenceHuggingfaceSearch_unstable({ query, limit });
  return found.models;
}

export async function getHuggingFaceRepoVariants(repoId: string): Promise<RepoVariants> {
  return (await client()).localInferenceHuggingfaceRepoVariants_unstable({ repoId });
}

export async function listBuiltinChatTemplates(): Promise<readonly string[]> {
  return (await (await client()).localInferenceChatTemplatesBuiltinList_unstable({})).templates;
}
