/** The rules of the skills catalogue. One entry that breaks them spoils the whole document. */
import { isCatalogId } from '../../../shared/appCatalog.ts';
import type { SkillCatalogEntry } from '../../../shared/cloudCatalogs.ts';
import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';

const skillCategories = ['网络', '电脑', '办公', '创作', '连接器'];
const bundledSkillExtensions = [
  'orvane-browser',
  'orvane-search',
  'orvane-desktop',
  'computercontroller',
  'orvane-office',
  'orvane-image',
];

const isText = (value: unknown, longest: number): value is string =>
  typeof value === 'string' && value.length <= longest;

/** The address in its normal form, when it is a plain one of a public https server. */
function checkRemoteConnectorEndpoint(address: unknown): string {
  // `URL.parse` gives null for an unreadable address, where the constructor would throw an error
  // of its own.
  const url = isText(address, 400) ? URL.parse(address) : null;
  if (!url) throw new Error('远程连接器地址无效');
  const { hostname } = url;
  const isNamed = /^[a-z\d-]*\.[a-z\d.-]*$/.test(hostname) && !/^(?:\d+\.){3}\d+$/.test(hostname);
  // An explicit `:443` passes, because the parser leaves `port` empty for the default port of
  // https.
  const extras = url.username || url.password || url.search || url.hash || url.port;
  if (url.protocol !== 'https:' || extras || !isNamed) {
    throw new Error('远程连接器必须使用公开的 HTTPS 地址');
  }
  return url.href;
}

/**
 * Instructions that are present win and are returned untrimmed. Only missing or empty ones may be
 * replaced by a positive `instructionSize`; a text of nothing but spaces is refused even when
 * deferring is allowed.
 */
function toInstructions(entry: JsonObject, allowDeferred: boolean) {
  const { instructions, instructionSize: size } = entry;
  if (isText(instructions, 50_000) && instructions.trim()) return { instructions };
  if (allowDeferred && !instructions && typeof size === 'number' && size > 0) {
    return { instructions: '', instructionSize: size };
  }
  throw new Error('技能指令无效');
}

/**
 * Builds the part of an entry that depends on its kind, and an entry without a kind counts as
 * bundled. A remote entry's extension name is derived from its id, so id `abc` gives
 * `orvane-remote-abc`; a bundled one must name an extension from the fixed list.
 */
function toKind(id: string, entry: JsonObject, allowDeferred: boolean) {
  const { kind = 'bundled', launch, extension } = entry;
  if (kind === 'prompt') {
    const instructions = toInstructions(entry, allowDeferred);
    return { kind, ...instructions, ...(launch !== undefined && { launch }) } as const;
  }
  if (kind === 'remote') {
    const endpoint = checkRemoteConnectorEndpoint(entry['endpoint']);
    return { kind, extension: `orvane-remote-${id}`, endpoint } as const;
  }
  if (kind !== 'bundled') throw new Error('技能类型无效');
  if (typeof extension !== 'string' || !bundledSkillExtensions.includes(extension)) {
    throw new Error('技能目录包含未知的本地扩展');
  }
  return { kind, extension } as const;
}

function toSkill(entry: unknown, allowDeferred: boolean): SkillCatalogEntry {
  if (!isObject(entry)) throw new Error('技能条目格式错误');
  const { id, title, description, icon, revision } = entry;
  // Takes the value from the known list, so an unknown category becomes undefined and fails the
  // check below.
  const category = skillCategories.find((known) => known === entry['category']);
  const isNamed = isCatalogId(id) && isText(title, 60) && title.trim() !== '';
  if (!isNamed || !isText(description, 220) || !category) throw new Error('技能目录包含无效条目');
  // A bad revision does not spoil the entry: 0, 1.5 or "3" just leaves the field out. Callers that
  // compare revisions then see undefined.
  const hasRevision =
    typeof revision === 'number' && Number.isSafeInteger(revision) && revision > 0;
  return {
    id,
    title,
    description,
    category,
    ...(icon ? { icon: checkRemoteConnectorEndpoint(icon) } : {}),
    ...(hasRevision && { revision }),
    ...toKind(id, entry, allowDeferred),
  };
}

/** With `allowDeferred` a prompt may tell the size of its instructions in their place. */
export function validateSkillCatalog(
  document: unknown,
  allowDeferred: boolean,
): SkillCatalogEntry[] {
  if (!isObject(document)) throw new Error('技能目录格式错误');
  const { version, skills } = document;
  if (version !== 1 || !Array.isArray(skills)) throw new Error('技能目录版本或数量无效');
  const entries = skills.map((entry) => toSkill(entry, allowDeferred));
  const ids = new Set(entries.map(({ id }) => id));
  // A repeated id shrinks the set: three entries with ids a, b, a give a size of 2 and the
  // document is refused.
  if (ids.size < entries.length) throw new Error('技能目录包含无效条目');
  return entries;
}
