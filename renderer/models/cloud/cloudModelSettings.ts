/*
 * Reads and saves each cloud model's effort and context size through the desktop bridge, and turns
 * sizes, efforts and price multipliers into short labels. Listing and saving both go through
 * `ask`, which parses every entry on its own and normalizes it, so a caller gets no chosen value
 * that the model has stopped offering. A save counts as done once the entry read back matches the
 * request; only then does a window event carry the choice.
 */
import type { ModelPrice } from '../../../shared/cloudCatalogs.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { z } from '../../agent/records/zod.ts';

/**
 * Only a missing or non-string `id` makes an entry fail; the other fields fall back, and unknown
 * keys are kept.
 */
const settingsEntry = z.looseObject({
  id: z.string(),
  /** Empty for the model's own default. */
  effort: z.string().catch(''),
  efforts: z.array(z.string()).catch([]),
  /** Tokens; 0 for the model's own default. */
  context: z.number().catch(0),
  contexts: z.array(z.number()).catch([]),
  maxContext: z.number().catch(0),
  defaultContext: z.number().optional().catch(undefined),
  /** Requests of this service that the model answers at the moment. */
  activeRequests: z.number().optional().catch(undefined),
  pricing: z.looseObject({ multiplier: z.number().optional() }).optional().catch(undefined),
});

/** What an account has chosen for one cloud model, and what it may choose. */
export type CloudModelSettings = z.infer<typeof settingsEntry>;

/**
 * Entries stay `unknown` here so that one malformed entry cannot fail the whole list.
 */
const settingsList = z.object({ models: z.array(z.unknown()) });

export const modelSettingsUpdatedEvent = 'orvane-model-settings-updated';

export function normalizeCloudModelSettings(entry: CloudModelSettings): CloudModelSettings {
  const { maxContext, defaultContext } = entry;
  // With `maxContext` at its fallback of 0 no size passes, so the chosen context becomes 0 too.
  const usable = (tokens: number) =>
    Number.isSafeInteger(tokens) && tokens > 0 && tokens <= maxContext;
  // With a maximum of 128000, [0, 32000, 32000, 256000, 8000] becomes [8000, 32000]. The
  // comparator is needed because a plain sort compares numbers as text.
  const contexts = [...new Set(entry.contexts)].filter(usable).toSorted((a, b) => a - b);
  const efforts = [...new Set(entry.efforts)].filter(Boolean);
  // The spread comes first so that the cleaned fields override it.
  return {
    ...entry,
    contexts,
    efforts,
    ...(defaultContext && maxContext && { defaultContext: Math.min(defaultContext, maxContext) }),
    context: contexts.includes(entry.context) ? entry.context : 0,
    effort: efforts.includes(entry.effort) ? entry.effort : '',
  };
}

/**
 * Null means the answer held no model list; an empty list is a valid answer.
 */
async function ask(action: 'list' | 'save', data: object): Promise<CloudModelSettings[] | null> {
  const { result, error } = await desktopBridge.orvaneModelSettings(action, data);
  if (error) throw new Error(error);
  const list = settingsList.safeParse(result).data?.models;
  if (!list) return null;
  return list.flatMap((entry) => {
    const { data: known } = settingsEntry.safeParse(entry);
    return known ? [normalizeCloudModelSettings(known)] : [];
  });
}

export async function listCloudModelSettings(): Promise<CloudModelSettings[]> {
  const models = await ask('list', {});
  if (!models) throw new Error('模型设置暂不可用，请重试。');
  return models;
}

/** Ends only when the settings read back show the change; then all screens hear of it. */
export async function saveCloudModelSettings(
  model: string,
  effort: string,
  context: number,
): Promise<{ models: CloudModelSettings[]; selected: CloudModelSettings }> {
  const choice = { model, effort, context };
  // Some save answers carry no list, so the settings are then read again.
  const models = (await ask('save', choice)) ?? (await listCloudModelSettings());
  const selected = models.find(({ id }) => id === model);
  // Normalizing turns a value not on offer into '' or 0, which fails here, as does a missing
  // model.
  if (selected?.effort !== effort || selected.context !== context) {
    throw new Error('未能核对保存结果，请重新打开模型菜单。');
  }
  window.dispatchEvent(new CustomEvent(modelSettingsUpdatedEvent, { detail: choice }));
  return { models, selected };
}

const effortLabels = new Map([
  ['off', '关闭'],
  ['minimal', '最低'],
  ['low', '低'],
  ['medium', '中'],
  ['high', '高'],
  ['xhigh', '极高'],
  ['max', '极致'],
]);

export const effortLabel = (effort: string): string => effortLabels.get(effort) ?? effort;

export function formatContextSize(tokens: number): string {
  // 2500000 is not a whole number of millions, so it reads 2500K; 131072 reads 131,072.
  if (tokens >= 1_000_000 && tokens % 1_000_000 === 0) return `${tokens / 1_000_000}M`;
  if (tokens >= 1_000 && tokens % 1_000 === 0) return `${tokens / 1_000}K`;
  return tokens.toLocaleString('en-US');
}

export function formatModelOption(value: string | number): string {
  return typeof value === 'number' ? formatContextSize(value) : effortLabel(value);
}

interface PricedModel {
  pref?: Pick<CloudModelSettings, 'pricing'> | undefined;
  price?: ModelPrice | undefined;
}

/** What the model costs compared with the usual price; nothing when it is not priced by use. */
export function priceMultiplier({ pref, price }: PricedModel): number | undefined {
  if (price?.quotaType === 1) return undefined;
  // Order is precedence: the first value present wins, even 0.
  const candidates = [
    pref?.pricing?.multiplier,
    price?.pricing?.['multiplier'],
    price?.orvaneMultiplier,
    price?.billingMode === 'tiered_expr' ? undefined : price?.modelRatio,
  ];
  const multiplier = candidates.find((value) => value !== undefined && value !== null);
  return typeof multiplier === 'number' && Number.isFinite(multiplier) ? multiplier : undefined;
}

const multiplierFormat = new Intl.NumberFormat('en-US', {
  minimumFractionDigits: 2,
  maximumFractionDigits: 8,
  useGrouping: false,
});

export function formatPriceMultiplier(model: PricedModel): string {
  const multiplier = priceMultiplier(model);
  return multiplier === undefined ? '' : `${multiplierFormat.format(multiplier)}x`;
}
