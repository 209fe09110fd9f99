/**
 * What the skills of the cloud's catalogue add to a message. The cloud's own model knows their texts
 * and gets a short reference in their place.
 */
import type { SkillCatalogEntry } from '../../../shared/cloudCatalogs.ts';
import { skillInstruction } from '../../../shared/skillSections.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { addContext } from '../../team/knowledge/knowledgeRequests.ts';
import type { ComposerSelection } from '../sending/selections.ts';

export type PromptSkillEntry = Extract<SkillCatalogEntry, { kind: 'prompt' }>;

export const cloudCatalogReference = (
  kind: '技能' | '应用',
  id: string,
  revision: number,
): string => `【云端${kind}·${id}@${revision}】`;

/** Reads a skill of the market anew, with its instructions. */
export async function fetchMarketPromptSkill(id: string): Promise<PromptSkillEntry> {
  const entries = await desktopBridge.orvaneGetSkillCatalog([id]);
  const entry = entries.find((skill) => skill.id === id);
  if (entry?.kind !== 'prompt' || !entry.instructions) throw new Error('技能已变更，请重新加载');
  return entry;
}

export function marketSkillSelection(entry: PromptSkillEntry): ComposerSelection {
  const { id, title, revision, instructions } = entry;
  return {
    id: `技能市场:${id}`,
    title,
    instruction: skillInstruction(title, instructions),
    ...(revision && {
      cloudInstruction: skillInstruction(title, cloudCatalogReference('技能', id, revision)),
    }),
  };
}

const CLOUD_SKILL = /^(【技能 · .*】\n)【云端技能·([a-z\d-]{1,40})@\d+】$/gm;

/** Puts the texts of skills in place of their references, for a model that cannot read those. */
async function spellOutSkills(message: string): Promise<string> {
  const ids = new Set(Array.from(message.matchAll(CLOUD_SKILL), ([, , id]) => id!));
  if (ids.size === 0) return message;
  const entries = await Promise.all([...ids].map(fetchMarketPromptSkill));
  const texts = new Map(entries.map(({ id, instructions }) => [id, instructions.trim()]));
  return message.replaceAll(CLOUD_SKILL, (_line, heading: string, id: string) => {
    return heading + texts.get(id)!;
  });
}

const REFERENCE = /^【云端(技能|应用)·([a-z\d-]{1,40})@\d+】$/gm;
const EXPLANATION = '的正文：\n';

async function explain([reference, kind, id = '']: RegExpMatchArray): Promise<string> {
  try {
    const { instructions } =
      kind === '技能'
        ? await fetchMarketPromptSkill(id)
        : ((await desktopBridge.orvaneGetAppCatalog(id))[0] ?? {});
    return instructions ? `${reference}${EXPLANATION}${instructions.trim()}` : '';
  } catch (error) {
    // The chat goes on without it: what has left the market would hold back every message.
    console.warn('Failed to read what an earlier message refers to:', error);
    return '';
  }
}

/**
 * The message for a model that cannot read the cloud's references. When it has taken over from the
 * cloud's own, it is also told, once, what the chat has referred to so far.
 */
export async function spellOutCloudTexts(
  message: string,
  earlier: readonly string[],
): Promise<string> {
  const readable = await spellOutSkills(message);
  const read = [...earlier, message].join('\n');
  const open = new Map(
    Array.from(earlier.join('\n').matchAll(REFERENCE), (match) => [match[0], match]),
  );
  const unknown = [...open.values()].filter(([line]) => !read.includes(line + EXPLANATION));
  const texts = await Promise.all(unknown.map(explain));
  return texts.some(Boolean) ? addContext(readable, texts.filter(Boolean).join('\n\n')) : readable;
}
