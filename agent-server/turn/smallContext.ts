import type { ToolDefinition } from '../contracts.ts';
import { chooseTools } from '../models/fittingTools.ts';
import { cutMiddle, estimateTokens } from './modelMessages.ts';
import type { PromptSection } from './systemPrompt.ts';

/** Up to this part of the context window the system text and the tools stay whole. */
const MOST_SHARE = 0.7;
/** Once they must be cut, the conversation gets this much of it. */
const CONVERSATION_SHARE = 0.5;

const tokensOf = (tools: readonly ToolDefinition[]) =>
  tools.length === 0 ? 0 : estimateTokens(JSON.stringify(tools));
const tokensOfText = (sections: readonly PromptSection[]) =>
  sections.reduce((sum, { text }) => sum + estimateTokens(text), 0);

/** A local server often runs with a window that the tools alone would fill. */
export function fitTools(
  tools: readonly ToolDefinition[],
  system: readonly PromptSection[],
  contextLimit: number,
): readonly ToolDefinition[] {
  const text = tokensOfText(system);
  if (contextLimit <= 0 || text + tokensOf(tools) <= contextLimit * MOST_SHARE) return tools;
  const room = contextLimit * CONVERSATION_SHARE - text;
  let kept = tools;
  while (kept.length > 0 && tokensOf(kept) > room) kept = chooseTools(tools, kept.length - 1);
  return kept;
}

/** Long notes of a folder give way first, since they come last. */
export function fitSystem(
  system: readonly PromptSection[],
  contextLimit: number,
): readonly PromptSection[] {
  let room = contextLimit * CONVERSATION_SHARE;
  if (contextLimit <= 0 || tokensOfText(system) <= room) return system;
  return system.map((section) => {
    const text = cutMiddle(section.text, Math.max(room, 0));
    room -= estimateTokens(text);
    return { ...section, text };
  });
}
