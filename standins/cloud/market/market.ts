/*
 * Publishes the catalogs of apps and skills and the media tool package, and puts the full
 * instructions into chats that only name them. Paged listings carry just the length of the
 * instructions; the text comes when entries are asked for by id. Chats are resolved against the
 * same entries, so catalog and chat agree on which revision is current.
 */
import { type ChatMessage, Refusal, type Route, type Service } from '../contract.ts';
import { apps } from './apps.ts';
import { mediaPackage } from './mediaPackage.ts';
import { type Skill, skillsAt } from './skills.ts';

const SKILLS_PER_PAGE = 10;
const MOST_IDS = 40;
/**
 * `【云端技能·weekly-report@3】` yields the kind 技能, the id and the revision 3. `replaceAll` throws
 * without the `g` flag.
 */
const reference = /【云端(技能|应用)·([a-z0-9-]+)@(\d+)】/g;

/** Listings tell only the size of instructions. */
function deferred<Entry extends { instructions?: string }>(entry: Entry) {
  const { instructions } = entry;
  return instructions
    ? { ...entry, instructions: '', instructionSize: instructions.length }
    : entry;
}

function skillPage(skills: Skill[], query: URLSearchParams) {
  // Asking by ids skips paging and gives full entries; unknown ids are left out without an error.
  const ids = query.get('ids')?.split(',');
  if (ids && ids.length > MOST_IDS) throw new Refusal(400, '一次请求的技能过多。');
  if (ids) return { skills: skills.filter(({ id }) => ids.includes(id)) };
  // `after` is the index at which the next page starts. With 15 skills the first page ends with
  // `after: '10'`, and the second holds five and has no `after`.
  const start = Number(query.get('after')) || 0;
  const end = start + SKILLS_PER_PAGE;
  const page = skills.slice(start, end).map(deferred);
  return { skills: page, ...(end < skills.length && { after: String(end) }) };
}

export function marketRoutes({ origin }: Service): Route[] {
  const published = (path: RegExp, answer: Route['answer']): Route => {
    return { method: 'GET', path, credential: 'none', answer };
  };
  return [
    published(/^\/orvane\/apps\/catalog\.json$/, ({ query }) => {
      const id = query.get('id');
      const listed = id === null ? apps.map(deferred) : apps.filter((app) => app.id === id);
      return { json: { version: 1, apps: listed } };
    }),
    published(/^\/orvane\/skills\/catalog-v2\.json$/, async ({ query }) => ({
      json: { version: 1, ...skillPage(await skillsAt(origin()), query) },
    })),
    published(/^\/orvane\/skills\/catalog\.json$/, async () => ({
      json: { version: 1, skills: await skillsAt(origin()) },
    })),
    published(/^\/orvane\/updates\/win-x64\/skills\/[\w-]+\.zip$/, async (request) => {
      const { path, bytes } = await mediaPackage();
      // The pattern admits any package name, but only the one with the current hash is served.
      if (request.path !== path) throw new Refusal(404, '没有这个发布包。');
      return { bytes, type: 'application/zip' };
    }),
  ];
}

/** Chats name a skill or an app instead of sending its text; no model is to see such a name. */
export async function resolveReferences(
  messages: ChatMessage[],
  origin: string,
): Promise<ChatMessage[]> {
  const skills = await skillsAt(origin);
  const resolve = (text: string) =>
    text.replaceAll(reference, (_whole, kind, id, revision) => {
      const entry = (kind === '技能' ? skills : apps).find((known) => known.id === id);
      const isCurrent = entry?.revision === Number(revision);
      // An unknown id, an old revision and a skill without instructions all end in this notice.
      return (isCurrent && entry.instructions) || '（该技能已更新，请重新选择）';
    });
  return messages.map((message) => {
    const { role, content } = message;
    // Messages of other roles pass unchanged, even if they contain such a reference.
    if ((role !== 'system' && role !== 'user') || !content) return message;
    if (!Array.isArray(content)) return { ...message, content: resolve(content) };
    const parts = content.map((part) => (part.text ? { ...part, text: resolve(part.text) } : part));
    return { ...message, content: parts };
  });
}
