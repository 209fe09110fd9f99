/*
 * Reads the answers of the Sorvel media tools and turns them into the outcome of an order. One
 * step unwraps the JSON text nested in a tool answer; the next decides from its data whether the
 * order is done, failed or pending. Result links pass a filter before they are handed on. An
 * answer that names another task or project throws a SorvelError instead of being reported as a
 * result.
 */
import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';
import { keepLongIds } from '../../lib/longIds.ts';
import { SorvelError } from '../sorvel/contracts.ts';
import { normalizeSorvelSite } from '../sorvel/sites.ts';
import type { GeneratedMedia } from './contracts.ts';

const failedStates = ['failed', 'error', 'cancelled', 'canceled', 'rejected', 'expired'];
const doneStates = ['completed', 'succeeded', 'done', 'success', 'finished'];

export const isSorvelTaskId = (value: unknown): value is string =>
  typeof value === 'string' && /^[\w-][\w.:-]{0,159}$/.test(value);

/** The service's data for an order, or the record of an equal one before it. */
export function parseSorvelToolResult(text: string): JsonObject {
  const data = findData(text);
  if (data) return data;
  throw new SorvelError('Sorvel未确认提交结果，请核对项目和任务记录，避免重复提交。');
}

function findData(text: string): JsonObject | undefined {
  try {
    const { isError, content } = JSON.parse(text);
    const answer: unknown = isError ? undefined : JSON.parse(content[0].text, keepLongIds);
    if (!isObject(answer)) return undefined;
    // A reused order gives back the whole answer before success and code are looked at, so its
    // fields are read from the top level and not from data.
    if (answer['reused'] === true) return answer;
    const { success, code, data } = answer;
    // A code that is no number gives NaN, which fails the comparison and counts as a refusal;
    // "200" passes.
    if (success === false || (code !== undefined && !(Number(code) < 400))) return undefined;
    return isObject(data) ? data : {};
  } catch {
    return undefined;
  }
}

/** A path can carry credentials as a query does. */
const SECRET_STEP = /(?:^|\/)(?:api[_-]?key|token|auth|secret|credential)[/=]/i;

/** A link without anything that could be a credential or lead into a private network. */
export function safeResultUrl(text: unknown): string | undefined {
  if (typeof text !== 'string' || text.length > 2_048) return undefined;
  if (!/^https:\/\/[^\s\\?#]+$/i.test(text)) return undefined;
  try {
    const url = new URL(text);
    // The path is decoded first, so that %2Ftoken%2F is caught as /token/; a malformed escape
    // throws and drops the link.
    const isPlain =
      !url.username && !url.password && !SECRET_STEP.test(decodeURIComponent(url.pathname));
    return isPlain && normalizeSorvelSite(url.origin) === url.origin ? url.href : undefined;
  } catch {
    return undefined;
  }
}

const asId = (value: unknown) =>
  typeof value === 'string' || Number.isSafeInteger(value) ? String(value) : undefined;

/** How an order stands, if the data is about the one that was asked for. */
export function readSorvelTaskResult(
  kind: 'image' | 'video',
  projectId: string,
  data: JsonObject,
  expectedId?: string,
): GeneratedMedia {
  const { drama_id: project } = data;
  // An id in the data wins over the expected one, so that a wrong answer is noticed below;
  // data['id'] counts only when no task was expected.
  const taskId = asId(data['task_id'] ?? data['taskId'] ?? expectedId ?? data['id']);
  const isOther =
    (taskId !== undefined && !isSorvelTaskId(taskId)) ||
    (expectedId !== undefined && taskId !== expectedId) ||
    (project !== undefined && project !== null && asId(project) !== projectId);
  if (isOther) throw new SorvelError('Sorvel返回的任务或项目不匹配，请核对原任务。');

  const known = taskId === undefined ? {} : { taskId };
  const status = typeof data['status'] === 'string' ? data['status'].toLowerCase() : '';
  if (failedStates.includes(status)) {
    const message = 'Sorvel生成失败或已取消，请在项目中核对详情。';
    return { status: 'failed', ...known, message };
  }
  const links = [`${kind}_url`, `${kind}Url`, 'cos_url', 'result_url', 'url'];
  const url = links.map((name) => safeResultUrl(data[name])).find(Boolean);
  // A link without a status counts as done, but a link beside a status such as "running" does not.
  const isDone = doneStates.includes(status) || (status === '' && url);
  if (isDone && url) return { status: 'done', ...known, url };
  if (taskId === undefined) {
    throw new SorvelError('Sorvel未返回可核对的任务编号，请先查看项目，避免重复提交。');
  }
  if (isDone) return { status: 'done', taskId, message: '已完成，请在Sorvel项目中查看作品。' };
  return { status: 'pending', taskId };
}
