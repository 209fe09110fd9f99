import { extensionDisplayNames, skillDisplayNames } from '../../../shared/extensionTitles.ts';

function findEntry(table: typeof extensionDisplayNames, name: string) {
  return Object.hasOwn(table, name) ? table[name] : undefined;
}

/** "Computer Controller" finds `computercontroller`. */
export function lookupExtensionDisplay(name: string): ReturnType<typeof findEntry> {
  const lower = name.toLowerCase();
  return (
    findEntry(extensionDisplayNames, lower) ??
    findEntry(extensionDisplayNames, lower.replaceAll(/[\s_-]+/g, ''))
  );
}

export function lookupSkillDisplay(name: string): ReturnType<typeof findEntry> {
  return findEntry(skillDisplayNames, name.toLowerCase());
}

/** The known title, else the name as words: "my_tool-x" becomes "My Tool X". */
export function formatExtensionName(name: string): string {
  return (
    lookupExtensionDisplay(name)?.title ??
    name
      .split(/[-_]/)
      .map((word) => word.charAt(0).toUpperCase() + word.slice(1))
      .join(' ')
  );
}

interface NamedExtension {
  type: string;
  name: string;
  display_name?: string | null | undefined;
  bundled?: boolean | null | undefined;
}

export function getExtensionDisplayName(extension: NamedExtension): string {
  const known = lookupExtensionDisplay(extension.name);
  if (known) return known.title;
  const ownTitle = extension.type === 'builtin' || extension.type === 'platform';
  return formatExtensionName((ownTitle && extension.display_name) || extension.name);
}

export function normalizeSearchText(text: string): string {
  return text.toLowerCase().replaceAll(/\s+/g, '');
}

/** The key under which the agent's configuration holds an extension that came without one. */
export function normalizeExtensionKey(name: string): string {
  return normalizeSearchText(name);
}

/** Built-in extensions first, then the bundled ones; each of them by name. */
export function compareExtensions(first: NamedExtension, second: NamedExtension): number {
  return (
    Number(second.type === 'builtin') - Number(first.type === 'builtin') ||
    Number(second.bundled === true) - Number(first.bundled === true) ||
    first.name.localeCompare(second.name)
  );
}
