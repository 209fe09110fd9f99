import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';

export const isPlain = (value: unknown): value is string | number | boolean =>
  ['string', 'number', 'boolean'].includes(typeof value);

/** The named fields that hold text, a number or a boolean. */
export function pickBilling(source: JsonObject, names: readonly string[]): JsonObject {
  const fields = names.map((name) => [name, source[name]] as const);
  return Object.fromEntries(fields.filter(([, value]) => isPlain(value)));
}

/** A number of points that can be relied on. */
export const isCost = (value: unknown): value is number =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0;

/** What the service asks for a job; nothing unless its quote is complete. */
export function completeCost(quote: unknown): number | undefined {
  if (!isObject(quote) || quote['price_known'] !== true) return undefined;
  const { estimated_cost: cost, missing_params: missing } = quote;
  return isCost(cost) && !(Array.isArray(missing) && missing.length > 0) ? cost : undefined;
}

/** The same for a quote that must be of the model `configId`. */
export function costOfModel(quote: unknown, configId: unknown): number | undefined {
  if (configId === undefined || configId === null || configId === '' || !isObject(quote))
    return undefined;
  return Number(quote['config_id']) === Number(configId) ? completeCost(quote) : undefined;
}
