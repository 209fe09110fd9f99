/**
 * The skills that were chosen for a message stand at its end, each as a paragraph: either with its
 * text, or as the wish that the agent loads it.
 */

export const skillInstruction = (title: string, body: string): string =>
  `【技能 · ${title}】\n${keepAsWords(body.trim())}\n`;

export const loadSkillInstruction = (name: string): string =>
  `请先使用 load_skill 加载技能 ${JSON.stringify(name)}，按其流程处理本次任务。若技能不可用请明确说明。\n`;

export type ChosenSkill = { readonly title: string } | { readonly name: string };

const SKILL =
  /(?<=^|\n\n)(?:【技能 · (.+)】\n|请先使用 load_skill 加载技能 ("(?:[^"\\\p{Cc}]|\\(?:["\\/bfnrt]|u[\da-f]{4}))*")，按其流程处理本次任务。若技能不可用请明确说明。(?=\n\n|$))/gu;

function toSkill([, title, name]: RegExpMatchArray): ChosenSkill {
  return name === undefined ? { title: title! } : { name: JSON.parse(name) };
}

/** The skills among instructions, without the text of any. */
export const listSkills = (instructions: string): ChosenSkill[] =>
  Array.from(instructions.matchAll(SKILL), toSkill);

interface SkillSections {
  /** What stands before them. */
  readonly body: string;
  /** The skills as they stand in the text. */
  readonly instructions: string;
}

export function splitSkills(text: string): SkillSections {
  let start = text.length;
  let end = -1;
  for (const match of text.matchAll(SKILL)) {
    // Words behind a wish to load a skill are the user's, and so is the wish.
    if (match.index !== end + 2) start = match.index;
    end = match.index + match[0].length;
    // The text of a skill may have any form; nothing but skills follows it.
    if (match[1] !== undefined) end = text.length;
    if (end === text.length) {
      return { body: text.slice(0, Math.max(0, start - 2)), instructions: text.slice(start) };
    }
  }
  return { body: text, instructions: '' };
}

/** How everything begins or ends that a window adds to a message. */
const SECTION_LINE =
  /^(?=<\/?orvane-[a-z]+-v1|【(?:(?:技能|专家) · .+|视频附件：.+)】|请先使用 load_skill 加载技能 ")/gm;

/** Typed words that look like such a section get a blank in front, so that they stay words. */
export const keepAsWords = (typed: string): string => typed.replace(SECTION_LINE, ' ');
