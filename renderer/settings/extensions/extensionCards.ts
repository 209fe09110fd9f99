/*
 * Prepares what the extension cards show and how they are found: description and command, search
 * and order, element ids and the highlight. The id made by cardIdOf is the link between a drawn
 * card and highlightExtension, so both sides have to derive it from the same name.
 */
import type { ConfiguredExtension, ExtensionConfig } from '../../agent/extensions/extensions.ts';
import {
  compareExtensions,
  getExtensionDisplayName,
  lookupExtensionDisplay,
} from '../../shell/config/extensionNames.ts';
import { quoteCommandLine } from './form/commandLine.ts';

export function extensionDisplayInfo(extension: ExtensionConfig): {
  description: string;
  command?: string;
} {
  // A known extension gets its own description and no command, whatever its type and configuration
  // say.
  const known = lookupExtensionDisplay(extension.name);
  const description = extension.description ?? '';
  if (known) return { description: known.description };
  switch (extension.type) {
    case 'builtin':
      return { description: description || 'Built-in extension' };
    case 'streamable_http':
      return {
        description: description ? `HTTP: ${description}` : 'HTTP extension',
        command: extension.uri,
      };
    case 'stdio':
      return {
        description,
        command: extension.cmd && quoteCommandLine(extension.cmd, extension.args),
      };
    default:
      return { description };
  }
}

/** The extensions with the term in a name or their description, in the order of their titles. */
export function findExtensions(
  extensions: readonly ConfiguredExtension[],
  term: string,
  locale: string,
): ConfiguredExtension[] {
  // An empty term is contained in every text, so it keeps the whole list.
  const matches = (extension: ConfiguredExtension) =>
    [
      getExtensionDisplayName(extension),
      extension.name,
      extensionDisplayInfo(extension).description,
    ].some((text) => text.toLowerCase().includes(term.toLowerCase()));
  // Filtering returns a new array, so the sort leaves the caller's list as it was. Equal titles
  // are ordered by compareExtensions.
  return extensions
    .filter(matches)
    .sort(
      (first, second) =>
        getExtensionDisplayName(first).localeCompare(getExtensionDisplayName(second), locale) ||
        compareExtensions(first, second),
    );
}

/**
 * Takes a run of capitals as one word but leaves the last to a following small letter:
 * 'HTTPServer2' gives HTTP, Server and 2. Letters without case, such as Chinese ones, form words
 * of their own.
 */
const word = /\p{Lu}+(?!\p{Ll})|\p{Lu}?\p{Ll}+|\p{L}+|\p{N}+/gu;

export function cardIdOf(name: string): string {
  // Decomposing first separates accents from their letters, so 'Café' becomes 'extension-cafe'.
  // Apostrophes go as well and do not split a word.
  const plain = name.normalize('NFD').replaceAll(/[\p{M}'’]/gu, '');
  return `extension-${(plain.match(word) ?? []).join('-').toLowerCase()}`;
}

/** The list needs a moment to draw a card that was just added. */
const DRAWING_MS = 200;
/**
 * Two equal keyframes hold the ring steady for this long; then the animation ends and the ring is
 * gone.
 */
const RING_MS = 2_000;

/** Brings a card into view and draws a ring around it for a moment. */
export function highlightExtension(name: string): void {
  setTimeout(() => {
    // Looked up after the delay, not before. If there is no such card, nothing happens.
    const card = document.getElementById(cardIdOf(name));
    const isCalm = matchMedia('(prefers-reduced-motion: reduce)').matches;
    const ring = { boxShadow: '0 0 0 2px rgb(59 130 246 / 0.5)' };
    card?.scrollIntoView({ behavior: isCalm ? 'auto' : 'smooth', block: 'center' });
    card?.animate([ring, ring], RING_MS);
  }, DRAWING_MS);
}
