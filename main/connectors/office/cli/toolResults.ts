import type { JsonObject } from '../../../../shared/jsonObject.ts';
import { keepLongIds } from '../../../lib/longIds.ts';

const DEEPEST_LEVEL = 8;

function parseJson(text: string): unknown {
  if (!/^\s*[{[]/.test(text)) return undefined;
  try {
    return JSON.parse(text, keepLongIds);
  } catch {
    return undefined;
  }
}

/** The first text or number under this name, however deep an answer holds it. */
export function findResultField(value: unknown, name: string, level = 0): string | undefined {
  const found = typeof value === 'string' ? parseJson(value) : value;
  if (typeof found !== 'object' || found === null || level > DEEPEST_LEVEL) return undefined;
  const own: unknown = Object.hasOwn(found, name) ? Reflect.get(found, name) : undefined;
  if ((typeof own === 'string' && own !== '') || typeof own === 'number') return String(own);
  for (const inner of Object.values(found)) {
    const result = findResultField(inner, name, level + 1);
    if (result !== undefined) return result;
  }
  return undefined;
}

/** Says whether the document now names what was put into it; failing to read it is no error. */
export async function verifyByReadBack(
  result: JsonObject,
  identifier: string,
  read: () => Promise<unknown>,
): Promise<JsonObject> {
  const answer = await read().catch(() => undefined);
  const pieces = (JSON.stringify(answer) ?? '').split(/[^\w.=+/-]+/);
  if (pieces.includes(identifier)) return { ...result, verified: true };
  const message = '已提交插图，但未在回读范围内找到图片编号。请先核对原文，勿重复插入。';
  return { ...result, verified: false, message };
}
