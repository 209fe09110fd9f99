import { isObject } from '../config/records.ts';
import type { JsonObject } from '../contracts.ts';

/** They only bound what is checked at the call anyway, and some providers refuse them. */
const NEEDLESS = new Set(['$schema', 'propertyNames', 'exclusiveMinimum', 'exclusiveMaximum']);

const isNeedless = ([word, value]: [string, unknown]) =>
  NEEDLESS.has(word) || (typeof value === 'number' && Math.abs(value) === Number.MAX_SAFE_INTEGER);

/** The schema of one of the application's tools, in words that every provider takes. */
export function plainSchema(schema: unknown): JsonObject {
  if (!isObject(schema)) return {};
  const plain = Object.fromEntries(Object.entries(schema).filter((entry) => !isNeedless(entry)));
  const { type, properties, items, anyOf } = plain;
  if (isObject(properties)) {
    const fields = Object.entries(properties).map(([name, field]) => [name, plainSchema(field)]);
    plain['properties'] = Object.fromEntries(fields);
  }
  if (items) plain['items'] = plainSchema(items);
  if (Array.isArray(anyOf)) plain['anyOf'] = anyOf.map(plainSchema);
  if (Array.isArray(type)) {
    delete plain['type'];
    plain['anyOf'] = type.map((one: unknown) => ({ type: one }));
  }
  return plain;
}
