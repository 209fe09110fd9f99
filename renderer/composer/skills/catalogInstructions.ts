/**
 * What the skills of the cloud's catalogue add to a message. The cloud's own model knows their texts
 * and gets a short reference in their place.
 */
import type { SkillCatalogEntry } from '../../../shared/cloudCatalogs.ts';
import { skillInstruction } from '../../../shared/skillSections.ts';
import { desktopBridge } from '../../agent/bridge.ts';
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
export async function spellOutCloudSkills(message: string): Promise<string> {
  const ids = new Set(Array.from(message.matchAll(CLOUD_SKILL), ([, , id]) => id!));
  if (ids.size === 0) return message;
  const entries = await Promise.all([...ids].map(fetchMarketPromptSkill));
  const texts = new Map(entries.map(({ id, instructions }) => [id, instructions.trim()]));
  return message.replaceAll(CLOUD_SKILL, (_line, heading: string, id: string) => {
    return heading + texts.get(id)!;
  });
}
