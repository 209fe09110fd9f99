import type { ModelHealth, ModelPrice } from '../../../shared/cloudCatalogs.ts';
import {
  chooseDefaultCloudModel,
  isRetiredCloudModel,
  toBaseCloudModelId,
} from '../../../shared/cloudModels.ts';
import { type CloudModelSettings, priceMultiplier } from './cloudModelSettings.ts';
import { modelDisplayName } from '../predefinedModels.ts';

/** The cloud ranks its models for each of these; `ranks` has one place per preset. */
export const modelPresets = ['快速', '均衡', '极致'] as const;

export interface CloudModelRow {
  /** The model's id. */
  id: string;
  /** The model's id, or "mode:<index>" for a preset. */
  key: string;
  name: string;
  pref?: CloudModelSettings | undefined;
  price?: ModelPrice | undefined;
  /** The row's place in `modelPresets`, if it is a preset. */
  preset?: number;
}

type HealthMap = { readonly [modelId: string]: ModelHealth };

const FIRST_MODEL = 'nemotron-3-ultra-550b-a55b';

const rankOf = (health: HealthMap, id: string, preset: number): number =>
  health[id]?.ranks?.[preset] ?? -1;

/** The model that the cloud ranks first for a preset, if it ranks any of them. */
function findBest(rows: readonly CloudModelRow[], health: HealthMap, preset: number) {
  const ranked = rows.filter(({ id }) => rankOf(health, id, preset) >= 0);
  return ranked.toSorted((a, b) => rankOf(health, a.id, preset) - rankOf(health, b.id, preset))[0];
}

function compareRows(left: CloudModelRow, right: CloudModelRow): number {
  const first = Number(right.id === FIRST_MODEL) - Number(left.id === FIRST_MODEL);
  const [leftPrice, rightPrice] = [left, right].map((row) => priceMultiplier(row) ?? Infinity);
  // Two models without a price are equal; their difference would be no number.
  return first || (leftPrice === rightPrice ? 0 : leftPrice! - rightPrice!);
}

/** The rows of the cloud model picker: the presets, then the models by price. */
export function buildCloudModelRows(
  ids: readonly string[],
  settings: readonly CloudModelSettings[],
  prices: ReadonlyMap<string, ModelPrice>,
  health: HealthMap = {},
): CloudModelRow[] {
  const usable = [...new Set(ids)].filter((id) => !isRetiredCloudModel(id) && !/image/i.test(id));
  const rows = usable
    .map((id): CloudModelRow => {
      const pref = settings.find((entry) => entry.id === id);
      return { id, key: id, name: modelDisplayName(id), pref, price: prices.get(id) };
    })
    .toSorted(compareRows);
  const usual = rows.find(({ id }) => id === chooseDefaultCloudModel(usable));
  const presets = modelPresets.flatMap((name, preset) => {
    const row = findBest(rows, health, preset) ?? usual;
    return row ? [{ ...row, preset, name, key: `mode:${preset}` }] : [];
  });
  const isVariant = (id: string) => {
    const base = toBaseCloudModelId(id);
    return base !== id && ids.includes(base);
  };
  return [...presets, ...rows.filter(({ id }) => !isVariant(id))];
}

/** Whether the cloud itself names this model as the best for the row's preset. */
export function isRanked({ id, preset }: CloudModelRow, health: HealthMap): boolean {
  return preset !== undefined && rankOf(health, id, preset) >= 0;
}
