/*
 * Loads the skills catalogue either as a whole, following page cursors, or for a list of ids in
 * batches. Both ways go through the same page request and the same validation, and only the
 * complete listing accepts prompts whose instructions are deferred. Neither returns a partial
 * result: a failed page or a missing id rejects the call.
 */
import { isCatalogId } from '../../../shared/appCatalog.ts';
import type { SkillCatalogEntry } from '../../../shared/cloudCatalogs.ts';
import { isObject } from '../../../shared/jsonObject.ts';
import { fetchPublished, readPublished } from './published.ts';
import { validateSkillCatalog } from './skillEntries.ts';

const TIMEOUT_MS = 10_000;
const IDS_PER_REQUEST = 40;

/** An older service has only the complete catalogue. */
async function fetchPage(query: { ids: string } | { after: string }): Promise<unknown> {
  const search = new URLSearchParams({ format: '3', ...query });
  let reply = await fetchPublished(`/orvane/skills/catalog-v2.json?${search}`, TIMEOUT_MS);
  if (reply?.status === 404)
    reply = await fetchPublished('/orvane/skills/catalog.json', TIMEOUT_MS);
  return readPublished(reply, '技能市场暂不可用，请稍后重试');
}

async function fetchAllSkills(): Promise<SkillCatalogEntry[]> {
  const collected = new Map<string, SkillCatalogEntry>();
  for (let cursor = '0'; ;) {
    const page = await fetchPage({ after: cursor });
    for (const entry of validateSkillCatalog(page, true)) {
      // Validation covers ids within one page only; this catches an id that turns up on two pages.
      if (collected.has(entry.id)) throw new Error('目录有变化，请重新加载');
      collected.set(entry.id, entry);
    }
    const after = isObject(page) ? page['after'] : undefined;
    if (after === undefined || after === null) return [...collected.values()];
    // The cursor must grow strictly, or the loop could run forever. Eighteen digits exceed what a
    // number holds exactly, hence `BigInt`.
    if (typeof after !== 'string' || !/^\d{1,18}$/.test(after) || BigInt(after) <= BigInt(cursor)) {
      throw new Error('技能分页无效');
    }
    cursor = after;
  }
}

async function fetchNamedSkills(ids: readonly string[]): Promise<SkillCatalogEntry[]> {
  const collected: SkillCatalogEntry[] = [];
  for (let start = 0; start < ids.length; start += IDS_PER_REQUEST) {
    const batch = ids.slice(start, start + IDS_PER_REQUEST);
    const page = validateSkillCatalog(await fetchPage({ ids: batch.join(',') }), false);
    // The fallback catalogue is requested without the ids, so its answer may hold other skills.
    const found = page.filter(({ id }) => batch.includes(id));
    // Comparing counts is enough because validation has ruled out repeated ids.
    if (found.length < batch.length) throw new Error('所选技能已更新或下架，请刷新目录');
    collected.push(...found);
  }
  return collected;
}

/** All skills, or the named ones with their whole instructions. */
export async function fetchSkillCatalog(ids?: unknown): Promise<SkillCatalogEntry[]> {
  if (ids === undefined) return fetchAllSkills();
  if (!Array.isArray(ids) || !ids.every(isCatalogId)) throw new Error('技能编号无效');
  // Duplicates must go first: asking for [a, a] would find one entry for a batch of two and fail.
  return fetchNamedSkills([...new Set(ids)]);
}
