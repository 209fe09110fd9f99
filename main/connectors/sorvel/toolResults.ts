/*
 * Checks the shape of a tool's result and reads the service's answer from the JSON in its first
 * text part. A result passes `parseToolResult` first; its data is then read, or it is tested for a
 * refusal.
 */
import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';
import { keepLongIds } from '../../lib/longIds.ts';
import { SorvelError } from './contracts.ts';
import { isRefusal } from './refusals.ts';

export interface SorvelToolResult {
  content: { type: 'text'; text: string }[];
  isError: boolean;
}

const isText = (part: unknown): part is SorvelToolResult['content'][number] =>
  isObject(part) && part['type'] === 'text' && typeof part['text'] === 'string';

export function parseToolResult({ content, isError }: JsonObject): SorvelToolResult {
  // One part that is not text fails the whole result. An empty list passes here, but yields no
  // data later, since an empty text does not parse.
  if (!Array.isArray(content) || !content.every(isText)) {
    throw new SorvelError('未收到有效的Sorvel工具结果，请核对任务状态。');
  }
  return { content, isError: isError === true };
}

/** What the service says within the text of a result; it refuses there, too. */
export function readSorvelToolData(result: SorvelToolResult, allowsNull = false): unknown {
  if (result.isError) {
    throw new SorvelError('Sorvel未确认操作成功，请核对账号、参数或任务状态。');
  }
  const data = findData(result.content[0]?.text ?? '');
  if (data === undefined || (data === null && !allowsNull)) {
    throw new SorvelError('Sorvel返回内容不完整，请核对状态。');
  }
  return data;
}

/** Whether the service has said no, so that nothing was ordered. */
export const isRefusedResult = ({ content }: SorvelToolResult): boolean =>
  isRefusal(parse(content[0]?.text ?? ''));

function findData(text: string): unknown {
  const answer = parse(text);
  if (!isObject(answer) || answer['success'] === false) return undefined;
  const { code, data } = answer;
  // A missing code counts as success, and a code may be a number or text: `"200"` passes, while
  // `"x"` becomes NaN and fails. Null data is handed on, for the caller's `allowsNull` to decide.
  return code === undefined || Number(code) < 400 ? data : undefined;
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text, keepLongIds);
  } catch {
    return undefined;
  }
}
