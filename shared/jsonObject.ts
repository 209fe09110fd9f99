export type JsonObject = Record<string, unknown>;

/** A list is no such object. */
export function isObject(value: unknown): value is JsonObject {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
