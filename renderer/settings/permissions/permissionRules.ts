/*
 * Holds the texts and the pure rules that the permission screens share: which extensions are
 * listed, which tools take a level, how a description is shortened, and when picks differ from
 * what is stored.
 */
import type { ConfiguredExtension } from '../../agent/extensions/extensions.ts';
import type { ToolEntry, ToolPermissionLevel } from '../../agent/records/extensions.ts';
import { compareExtensions } from '../../shell/config/extensionNames.ts';
import { defineMessages } from '../../shell/i18n.ts';

export const permissionRulesMessages = defineMessages({
  title: { id: 'permissionRulesModal.title', defaultMessage: 'Permission Rules' },
  description: {
    id: 'permissionRulesModal.description',
    defaultMessage:
      'Configure tool permissions for extensions to control how they interact with your system.',
  },
  extensionRules: { id: 'permissionRulesModal.extensionRules', defaultMessage: 'Extension rules' },
});

/** Stands for the tools of the agent itself, which no configured extension holds. */
const platformRow: ConfiguredExtension = {
  type: 'builtin',
  name: 'platform',
  display_name: '智能体自带工具',
  description: '不属于任何扩展的工具。',
  enabled: true,
};

export function extensionsWithRules(
  extensions: readonly ConfiguredExtension[],
): ConfiguredExtension[] {
  // The spread makes a new array, so the in-place sort leaves the caller's list alone. The
  // platform row is added after the filter and sorted along with the rest.
  return [...extensions.filter(({ enabled }) => enabled), platformRow].sort(compareExtensions);
}

/**
 * Full tool names, with the extension prefix, as takesLevel compares them with tool.name exactly.
 */
const toolsWithoutLevel = new Set(['platform__read_resource', 'platform__list_resources']);

export const takesLevel = (tool: ToolEntry): boolean => !toolsWithoutLevel.has(tool.name);

export function firstSentence(description: string): string {
  // "Reads. Then more." gives "Reads."; a text without a closing mark, or an empty one, gives an
  // empty string. The full-width marks cover Chinese punctuation.
  return /^[^.?!。？！]+[.?!。？！]/.exec(description)?.[0] ?? '';
}

/** The keys are tool names, in the order in which the tools were first touched. */
export type PickedLevels = ReadonlyMap<string, ToolPermissionLevel>;

export function hasChangedLevel(tools: readonly ToolEntry[], picked: PickedLevels): boolean {
  // Needs the has check: without it an untouched tool stored as "always_allow" would compare
  // undefined with its level and count as changed. Picking another level and then the stored one
  // again counts as no change, while any pick for a tool without a level is a change.
  return tools.some(({ name, permission }) => picked.has(name) && picked.get(name) !== permission);
}
