/**
 * What a new session for an app is told: the app's own instructions and those of its skills. The
 * cloud's own model knows their texts and gets short references in their place.
 */
import { checkAppRecord, validateAppCatalog } from '../../../shared/appCatalog.ts';
import type { AppCatalogEntry, SkillCatalogEntry } from '../../../shared/cloudCatalogs.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { cloudCatalogReference, type PromptSkillEntry } from './catalogInstructions.ts';
import { builtinSorvelSkillDoc } from './sorvelSkillDoc.ts';

/** An app of the catalogue, or one made from a skill of the market. */
export interface AppEntry extends AppCatalogEntry {
  readonly marketPrompt?: PromptSkillEntry;
}

/** The longest instructions that a new session takes. */
const LONGEST_INSTRUCTIONS = 60_000;

/** The app that a skill of the market opens on the home screen. */
export function marketPromptToApp(prompt: PromptSkillEntry): AppEntry {
  const { id, title, description, icon = '', revision = 0, instructions, launch } = prompt;
  const shown = { id, title, description, icon, revision };
  if (launch === undefined) {
    return {
      ...shown,
      headline: title,
      placeholder: description,
      marketPrompt: prompt,
      instructions,
      skills: [],
      categories: [],
    };
  }
  const app = { ...checkAppRecord(launch), ...shown, instructions: '', instructionSize: undefined };
  const [checked] = validateAppCatalog({ version: 1, apps: [app] });
  return { ...checked!, instructions, marketPrompt: prompt };
}

/** The app with its instructions. Fails when it is no longer what the user chose. */
export async function resolveAppEntry(app: AppEntry, isCloud: boolean): Promise<AppEntry> {
  const { id, revision, marketPrompt } = app;
  if (id === 'sorvel') return app;
  if (marketPrompt && !app.instructions) {
    if (isCloud && revision) {
      return { ...app, instructions: cloudCatalogReference('技能', id, revision) };
    }
    const [entry] = await desktopBridge.orvaneGetSkillCatalog([id]);
    const isSame = entry?.id === id && entry.revision === marketPrompt.revision;
    if (!isSame || entry.kind !== 'prompt') throw new Error('技能已变更，请重新选择');
    return marketPromptToApp(entry);
  }
  if (!app.instructionSize) return app;
  if (isCloud && revision) {
    return { ...app, instructions: cloudCatalogReference('应用', id, revision) };
  }
  const [entry] = await desktopBridge.orvaneGetAppCatalog(id);
  if (entry?.id !== id || entry.revision !== revision || !entry.instructions) {
    throw new Error('应用已变更，请重新选择');
  }
  return entry;
}

/** The words of a message; of Chinese each pair of neighbouring characters. */
function tokensOf(message: string): string[] {
  const pairs = message.matchAll(/(?=([\u4e00-\u9fff]{2}))/g);
  return [
    ...new Set([...(message.match(/[a-z\d]+/g) ?? []), ...[...pairs].map(([, pair]) => pair!)]),
  ];
}

const sizeOf = (entry: { instructions: string; instructionSize?: number }) =>
  entry.instructionSize ?? entry.instructions.length;

/** The prompt skills that fit, the ones closest to the message first. */
function chooseFitting(
  prompts: readonly PromptSkillEntry[],
  message: string,
  room: number,
): readonly PromptSkillEntry[] {
  const tokens = tokensOf(message);
  const score = ({ title, description }: PromptSkillEntry) => {
    const named = message.includes(title.toLowerCase()) ? 1_000 : 0;
    const text = `${title} ${description}`.toLowerCase();
    return named + tokens.filter((token) => text.includes(token)).length;
  };
  const ranked = prompts.map((entry) => ({ entry, rank: score(entry) }));
  const chosen = new Set<PromptSkillEntry>();
  let left = room;
  for (const { entry } of ranked.toSorted((first, second) => second.rank - first.rank)) {
    const cost = sizeOf(entry) + entry.title.length + 4;
    if (cost > left) continue;
    left -= cost;
    chosen.add(entry);
  }
  return prompts.filter((entry) => chosen.has(entry));
}

type ReadSkills = (ids?: string[]) => Promise<SkillCatalogEntry[]>;

/** The app's skills that a session for this first message takes, with their instructions. */
export async function resolveAppSkills(
  app: AppEntry,
  text: string,
  readSkills: ReadSkills = (ids) => desktopBridge.orvaneGetSkillCatalog(ids),
  isCloud = false,
): Promise<SkillCatalogEntry[]> {
  const wanted = new Set(app.skills);
  if (wanted.size === 0) return [];
  const entries = (await readSkills()).filter(({ id }) => wanted.has(id));
  if (entries.length !== wanted.size) throw new Error('关联技能已变更，请刷新应用');
  const others = entries.filter((entry) => entry.kind !== 'prompt');
  const room = others.reduce(
    (left, { title, extension }) => left - title.length - extension.length - 28,
    LONGEST_INSTRUCTIONS - sizeOf(app),
  );
  const prompts = entries.filter((entry) => entry.kind === 'prompt');
  const chosen = chooseFitting(prompts, text.toLowerCase(), room).map((entry) =>
    isCloud && entry.revision
      ? { ...entry, instructions: cloudCatalogReference('技能', entry.id, entry.revision) }
      : entry,
  );
  const missing = chosen.filter(({ instructions }) => !instructions).map(({ id }) => id);
  const fetched = missing.length > 0 ? await readSkills(missing) : [];
  return [...others, ...chosen.filter(({ instructions }) => instructions), ...fetched];
}

const browserExtensions = ['orvane-browser', 'orvane-browser-qq', 'orvane-browser-chrome'];

function describeSkill(skill: SkillCatalogEntry, enabled: readonly string[]): string {
  const { title } = skill;
  if (skill.kind === 'prompt') return `${title}\n${skill.instructions}`;
  if (enabled.length === 0) {
    throw new Error(`「${title}」需要工具。请先在「模式」里关闭仅问答，或在技能页面启用它。`);
  }
  const names = skill.extension === 'orvane-browser' ? browserExtensions : [skill.extension];
  const extension = enabled.find((name) => names.includes(name));
  if (!extension) throw new Error(`请先在技能页面启用「${title}」`);
  return `可使用已启用的技能「${title}」(${extension})。`;
}

/** What a new session for the app is told; `enabled` names the extensions it will have. */
export function composeAppInstructions(
  app: AppEntry,
  skills: readonly SkillCatalogEntry[],
  enabled: readonly string[],
) {
  const { title } = app;
  const description = app.description || title;
  if (app.id === 'sorvel')
    return { title, description, instructions: builtinSorvelSkillDoc.trim() };
  const lines = app.skills.map((id) => {
    const skill = skills.find((entry) => entry.id === id);
    if (!skill) throw new Error(`应用所需的技能未上架：${id}`);
    return describeSkill(skill, enabled);
  });
  const instructions = [app.instructions, ...lines].filter(Boolean).join('\n\n') || description;
  if (instructions.length > LONGEST_INSTRUCTIONS) {
    throw new Error('应用和技能的指令过长，请联系管理员精简');
  }
  return { title, description, instructions };
}
