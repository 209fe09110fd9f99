/*
 * Describes the sources the agent works with, such as skills, recipes and projects, along with
 * mentions, slash commands and what can be imported from elsewhere. `sourceType` is shared by
 * source records and mentions, so a new kind added there is accepted in both.
 */
import { anyMap, count, optionalText, textList, z } from './zod.ts';

const sourceType = z.enum(['skill', 'builtinSkill', 'recipe', 'subrecipe', 'agent', 'project']);
export type SourceType = z.infer<typeof sourceType>;

/**
 * `scope` decides which other field exists, so check it before reading `projectDir` or
 * `projectId`.
 */
export type SourceTarget =
  | { scope: 'global' }
  | { scope: 'projectDir'; projectDir: string }
  | { scope: 'projectId'; projectId: string };

/**
 * A source that does not say whether it is writable counts as read-only.
 */
export const sourceRecord = z.object({
  type: sourceType,
  name: z.string(),
  description: z.string(),
  content: z.string(),
  path: z.string(),
  global: z.boolean(),
  writable: z.boolean().default(false),
  supportingFiles: textList.optional(),
  properties: anyMap.optional(),
});
export type SourceRecord = z.infer<typeof sourceRecord>;

export const agentMention = z.object({
  name: z.string(),
  description: z.string(),
  sourceType,
  sourcePath: optionalText,
  mention: z.string(),
});
export type AgentMention = z.infer<typeof agentMention>;

export const slashCommandEntry = z.object({
  name: z.string(),
  description: z.string(),
  input: z.object({ hint: z.string(), _meta: anyMap.nullish() }).nullish(),
  _meta: anyMap.nullish(),
});
export type SlashCommandEntry = z.infer<typeof slashCommandEntry>;

/**
 * All six counts are required: send 0 for a kind with nothing to import, as a missing count fails
 * the candidate too.
 */
export const importCounts = z.object({
  providers: count,
  extensions: count,
  sessions: count,
  skills: count,
  projects: count,
  preferences: count,
});

const importSource = z.enum(['nimbrel_config', 'claude_desktop']);
export type ImportSource = z.infer<typeof importSource>;

export const importCandidate = z.object({
  id: z.string(),
  sourceKind: importSource,
  displayName: z.string(),
  path: z.string(),
  counts: importCounts,
  warnings: textList.default([]),
});
