/** The rules of the app catalogue. One entry that breaks them spoils the whole document. */
import type { AppCatalogEntry } from './cloudCatalogs.ts';

/** The form of the ids of apps and skills. */
export const isCatalogId = (value: unknown): value is string =>
  typeof value === 'string' && /^[a-z0-9-]{1,40}$/.test(value);

/**
 * Gives a shallow copy: nested values stay shared and unchecked, so callers must test each field
 * they read.
 */
export function checkAppRecord(value: unknown): Record<string, unknown> {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) {
    throw new Error('应用条目格式错误');
  }
  return { ...value };
}

/**
 * An empty list passes, a missing one throws. Without `most`, the length has no limit.
 */
function list(value: unknown, most = Infinity): unknown[] {
  if (!Array.isArray(value) || value.length > most) throw new Error('应用目录数量无效');
  return value;
}

/**
 * `longest` counts the raw text, `shortest` the trimmed one: three spaces fail with `shortest` 1,
 * but become '' with 0.
 */
function text(value: unknown, longest: number, shortest = 0): string {
  if (typeof value !== 'string' || value.length > longest || value.trim().length < shortest) {
    throw new Error('应用目录文本无效');
  }
  return value.trim();
}

function identifier(value: unknown): string {
  const id = typeof value === 'string' ? value.trim() : value;
  if (!isCatalogId(id)) throw new Error('应用或技能标识无效');
  return id;
}

function iconAddress(value: unknown): string {
  const address = text(value, 800);
  if (!address) return '';
  // `URL.parse` gives null for a malformed address instead of throwing, so the test below refuses
  // it too.
  const url = URL.parse(address);
  const isPublic = url && url.hostname.includes('.') && !/^[\d.]+$/.test(url.hostname);
  // `port` is empty for the scheme's default, so `:443` passes under https and `:8443` does not.
  if (!isPublic || url.protocol !== 'https:' || url.username || url.password || url.port) {
    throw new Error('应用图标地址无效');
  }
  return address;
}

function toTask(value: unknown) {
  const { title, prompt } = checkAppRecord(value);
  return { title: text(title, 60, 1), prompt: text(prompt, 4_000, 1) };
}

function toCategory(value: unknown) {
  const { title, tasks } = checkAppRecord(value);
  return { title: text(title, 60, 1), tasks: list(tasks, 30).map(toTask) };
}

function toInstructions({ instructions, instructionSize: size }: Record<string, unknown>) {
  // Empty instructions with a size, even 0, mean that the text is left out here; the size is kept
  // to tell this from an app without instructions.
  const isDeferred = !instructions && typeof size === 'number' && size >= 0;
  if (isDeferred) return { instructions: '', instructionSize: size };
  return { instructions: text(instructions, 8_000) };
}

function toApp(value: unknown): AppCatalogEntry {
  const app = checkAppRecord(value);
  const id = identifier(app['id']);
  const icon = iconAddress(app['icon']);
  const { revision } = app;
  // `isSafeInteger` does not narrow the type, hence the `typeof` test before it.
  if (typeof revision !== 'number' || !Number.isSafeInteger(revision) || revision < 0) {
    throw new Error('应用版本无效');
  }
  // Skill ids are trimmed before the `Set` sees them, so 'a' and ' a' become one.
  return {
    id,
    icon,
    revision,
    title: text(app['title'], 60, 1),
    description: text(app['description'], 300),
    headline: text(app['headline'], 120),
    placeholder: text(app['placeholder'], 200),
    ...toInstructions(app),
    // Sorvel works through its connector alone.
    skills: id === 'sorvel' ? [] : [...new Set(list(app['skills']).map(identifier))],
    categories: list(app['categories'], 20).map(toCategory),
  };
}

export function validateAppCatalog(document: unknown): AppCatalogEntry[] {
  const { version, apps } = checkAppRecord(document);
  if (version !== 1) throw new Error('应用目录版本无效');
  const entries = list(apps, 100).map(toApp);
  // Compares the trimmed ids: two entries with 'a' and ' a ' give a set of 1, less than 2, and
  // throw.
  if (new Set(entries.map(({ id }) => id)).size < entries.length) throw new Error('应用标识重复');
  return entries;
}
