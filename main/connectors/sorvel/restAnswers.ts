/** What of the service's records goes to the agent. */
import { cutText } from '../../../shared/cutText.ts';
import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';
import { pickBilling } from './prices.ts';

const LONGEST_TEXT = 500;
/**
 * These go through plainLink and not through pickFields, so a link is kept whole or left out, not
 * cut.
 */
const links = ['image_url', 'video_url', 'url', 'result_url'];

/**
 * Copies just the named fields with plain values and cuts long text. Objects, lists and null are
 * dropped, and a source that is no object gives an empty result.
 */
export function pickFields(source: unknown, names: readonly string[]): JsonObject {
  const fields = Object.entries(isObject(source) ? pickBilling(source, names) : {});
  return Object.fromEntries(
    fields.map(([name, value]) => [
      name,
      typeof value === 'string' ? cutText(value, LONGEST_TEXT) : value,
    ]),
  );
}

export const pickProject = (source: unknown): JsonObject =>
  pickFields(source, ['id', 'drama_id', 'title', 'project_type', 'updated_at']);

/** A link with a query or a password could carry credentials. */
function plainLink(value: unknown): string | undefined {
  // URL.parse gives null for text that is no absolute URL, so a bad link needs no catch.
  const url = typeof value === 'string' ? URL.parse(value) : null;
  if (url?.protocol !== 'https:') return undefined;
  return url.username || url.password || url.search || url.hash ? undefined : url.href;
}

export function pickTask(source: unknown): JsonObject {
  const task = pickFields(source, ['task_id', 'taskId', 'id', 'status', 'progress', 'drama_id']);
  for (const name of links) {
    // A link that fails the check is left out silently; the rest of the task still goes out.
    const link = isObject(source) ? plainLink(source[name]) : undefined;
    if (link) task[name] = link;
  }
  return task;
}
