/*
 * Reads model prices and model health from the service and reduces loosely typed JSON to known
 * fields. Prices tolerate bad data: an unusable list becomes an empty one. Health is stricter
 * about the document, which must be recent and cover 24 hours, but skips single models with
 * impossible counts. Routing ranks and measurements are then merged into the same map of health
 * records.
 */
import type { ModelHealth, ModelPrice } from '../../shared/cloudCatalogs.ts';
import { isObject, type JsonObject } from '../../shared/jsonObject.ts';
import { fetchServiceBody } from './serviceClient.ts';
import { serviceOrigin } from './serviceOrigin.ts';

const HEALTH_TIMEOUT_MS = 10_000;
/** How far the clocks of the service and of this computer may be apart, in seconds. */
const HEALTH_MAX_AGE_S = 900;
const METRICS_MAX_AGE_S = 300;

const finiteNumber = (value: unknown) =>
  typeof value === 'number' && Number.isFinite(value) ? value : null;
const isCount = (value: unknown): value is number => Number.isInteger(value) && Number(value) >= 0;
/**
 * Looks both ways in time: a stamp 1,000 seconds ahead fails a limit of 900 just as one 1,000
 * seconds old does. A missing stamp is never recent.
 */
const isRecent = (seconds: number | null, maxAgeS: number) =>
  seconds !== null && Math.abs(Date.now() / 1_000 - seconds) <= maxAgeS;

/**
 * Returns a list of none or one so that `flatMap` drops entries without a name. A ratio or price
 * that is no finite number becomes null, while `pricing` and the multiplier are left out
 * altogether.
 */
function toModelPrice(entry: unknown): ModelPrice[] {
  if (!isObject(entry) || typeof entry['model_name'] !== 'string') return [];
  const pricing = entry['pricing'];
  const multiplier = finiteNumber(entry['orvane_multiplier']);
  return [
    {
      modelName: entry['model_name'],
      ...(isObject(pricing) && Array.isArray(pricing['tiers'])
        ? { pricing: { ...pricing, tiers: pricing['tiers'] } }
        : {}),
      ...(multiplier === null ? {} : { orvaneMultiplier: multiplier }),
      modelRatio: finiteNumber(entry['model_ratio']),
      modelPrice: finiteNumber(entry['model_price']),
      billingMode: typeof entry['billing_mode'] === 'string' ? entry['billing_mode'] : 'ratio',
      quotaType: Number(entry['quota_type'] ?? 0),
    },
  ];
}

export async function fetchModelPrices(): Promise<ModelPrice[]> {
  const { data } = await fetchServiceBody('/api/pricing');
  return Array.isArray(data) ? data.flatMap(toModelPrice) : [];
}

export async function fetchModelHealth(): Promise<Record<string, ModelHealth>> {
  const reply = await fetch(`${serviceOrigin}/orvane/models/health.json`, {
    signal: AbortSignal.timeout(HEALTH_TIMEOUT_MS),
  });
  if (!reply.ok) throw new Error(`模型状态服务返回 HTTP ${reply.status}`);
  const document: unknown = await reply.json();
  if (
    !isObject(document) ||
    document['window_hours'] !== 24 ||
    !isObject(document['models']) ||
    !isRecent(finiteNumber(document['generated_at']), HEALTH_MAX_AGE_S)
  ) {
    throw new Error('模型状态数据已过期');
  }
  const health = new Map<string, ModelHealth>();
  for (const [id, counts] of Object.entries(document['models'])) {
    if (!isObject(counts)) continue;
    const { requests, successes } = counts;
    if (isCount(requests) && isCount(successes) && successes <= requests) {
      health.set(id, { requests, successes });
    }
  }
  if (isObject(document['routing'])) addRouting(health, document['routing']);
  return Object.fromEntries(health);
}

/**
 * Adds to the records in place. The `quick` order decides which models are visited; a model listed
 * only in the other two gets no ranks.
 */
function addRouting(health: Map<string, ModelHealth>, routing: JsonObject): void {
  const orders = isObject(routing['orders']) ? routing['orders'] : {};
  const metrics = isObject(routing['metrics']) ? routing['metrics'] : {};
  const measuredAt = finiteNumber(routing['measuredAt']);
  const { quick, balanced, intensive } = orders;
  if (!Array.isArray(quick)) return;
  // Places count from 0, and -1 means not listed. With quick [a, b], balanced [b] and no intensive
  // order, b gets [1, 0, -1].
  const placeIn = (order: unknown, id: string) => (Array.isArray(order) ? order.indexOf(id) : -1);
  for (const id of quick) {
    if (typeof id !== 'string') continue;
    // A model that is routed but has no usable counts still gets a record, with zero requests.
    const record = health.get(id) ?? { requests: 0, successes: 0 };
    record.ranks = [placeIn(quick, id), placeIn(balanced, id), placeIn(intensive, id)];
    const measured = isObject(metrics[id]) ? metrics[id] : {};
    const latencyMs = finiteNumber(measured['latencyMs']);
    const successRate = finiteNumber(measured['successRate']);
    // The figures go in together or not at all. One `measuredAt` covers the whole routing block,
    // so when it is over 300 seconds old, models keep their ranks but get no latency or success
    // rate.
    if (latencyMs !== null && successRate !== null && isRecent(measuredAt, METRICS_MAX_AGE_S)) {
      Object.assign(record, { latencyMs, successRate, measuredAt });
    }
    health.set(id, record);
  }
}
