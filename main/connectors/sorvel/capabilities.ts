import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';

const recordOr = (value: unknown): JsonObject => (isObject(value) ? value : {});

export const settingsOf = (model: JsonObject): JsonObject => recordOr(model['settings']);

/** What a model can do, which its entry tells in up to three places; the last one holds. */
export function modelCapabilities(model: JsonObject): JsonObject {
  const settings = settingsOf(model);
  const ofVideo = settings['videoCapabilities'] ?? settings['video_capabilities'];
  return { ...settings, ...recordOr(model['capabilities']), ...recordOr(ofVideo) };
}

/** Only some workflows run on a managed GPU, at prices that no quote tells. */
export function needsManagedGpu(model: JsonObject): boolean {
  const { managedCompute, executionMode } = settingsOf(model);
  return (
    model['pricing_type'] === 'per_runtime_second' ||
    Boolean(recordOr(managedCompute)['required']) ||
    executionMode === 'managed_gpu_workflow'
  );
}

const plain = (value: unknown) => String(value).toLowerCase();

/** A missing or empty list allows everything. */
export function capabilityAllows(list: unknown, value: unknown): boolean {
  if (!Array.isArray(list) || list.length === 0) return true;
  return list.some((entry: unknown) => {
    const own = isObject(entry) && 'value' in entry ? entry['value'] : entry;
    return plain(own) === plain(value);
  });
}
