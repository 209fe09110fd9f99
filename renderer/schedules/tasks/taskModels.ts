import {
  chooseDefaultCloudModel,
  isCloudProvider,
  isRetiredCloudModel,
} from '../../../shared/cloudModels.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { acpListProviderModels, acpReadDefaults } from '../../agent/providers/providers.ts';

export interface TaskModelChoices {
  readonly provider: string;
  /** Never empty. */
  readonly models: readonly string[];
  readonly selected: string;
  /** They are the maker's cloud models. */
  readonly cloud: boolean;
}

/** The models of the agent's default provider, for a new task. */
export async function listTaskModels(): Promise<TaskModelChoices> {
  const { providerId: provider, modelId } = await acpReadDefaults();
  if (!provider) throw new Error('请先在设置中选择模型提供商。');
  const cloud = isCloudProvider(provider);
  const models = cloud ? await listCloudModels() : await listOwnModels(provider, modelId);
  const selected = cloud ? chooseDefaultCloudModel(models, modelId) : modelId || models[0];
  if (!selected) throw new Error('未能获取可用模型，请检查模型设置后重试。');
  return { provider, models, selected, cloud };
}

async function listCloudModels(): Promise<string[]> {
  const models = new Set(await desktopBridge.orvaneGetChatModels());
  return [...models].filter((id) => !isRetiredCloudModel(id) && !/image/i.test(id));
}

/** The model in use may be one that its provider does not list. */
async function listOwnModels(provider: string, used: string | null): Promise<string[]> {
  const models = (await acpListProviderModels(provider)).map(({ id }) => id);
  return [...new Set(used && !models.includes(used) ? [used, ...models] : models)];
}
