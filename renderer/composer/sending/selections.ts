import type { TeamMember } from '../../team/expertTeams.ts';
import { appendExpertSection } from '../../team/messageSections.ts';

/** An expert or a skill chosen for the next message. */
export interface ComposerSelection {
  readonly id: string;
  readonly title: string;
  /** What the agent reads. */
  readonly instruction: string;
  /** Takes the place of `instruction` when the maker's cloud answers, which knows the full text. */
  readonly cloudInstruction?: string | undefined;
  /** Takes the place of `instruction` when the agent has no tools, and so cannot load a skill. */
  readonly askInstruction?: string | undefined;
  readonly expert?: TeamMember | undefined;
}

/** Puts `item` last, and only once; an expert takes the place of another one. */
export function addSelection(
  list: readonly ComposerSelection[],
  item: ComposerSelection,
): readonly ComposerSelection[] {
  const stays = ({ id, expert }: ComposerSelection) => id !== item.id && !(item.expert && expert);
  return [...list.filter(stays), item];
}

/** The choices for an agent without tools. */
export const withoutTools = (list: readonly ComposerSelection[]): readonly ComposerSelection[] =>
  list.map((item) => ({ ...item, instruction: item.askInstruction || item.instruction }));

/** The text with what was chosen behind it; an expert's section holds the skills as well. */
export function composeWithSelections(
  text: string,
  selections: readonly ComposerSelection[],
  isCloud = false,
): string {
  const instructions = selections
    .map((item) => ((isCloud && item.cloudInstruction) || item.instruction).trim())
    .filter(Boolean)
    .join('\n\n');
  const expert = selections.find((item) => item.expert)?.expert;
  if (expert) return appendExpertSection(text, expert, instructions);
  return [text, instructions].filter(Boolean).join('\n\n');
}
