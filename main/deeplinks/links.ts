/*
 * Reads a link of the app's scheme into a typed request. The host decides the kind, and the
 * prompt, session id or recipe is then taken from the rest; a missing or undecodable part is
 * undefined, while the kind is still told. Recipes are read from the raw query instead of the
 * platform's parsed one, to keep their plus signs.
 */
import type { StartRecipePayload } from '../../shared/bridge.ts';
import { showHiddenInText } from '../../shared/hiddenCharacters.ts';

export type LinkRequest =
  | { kind: 'new session'; prompt: string | undefined }
  | { kind: 'resume'; sessionId: string | undefined }
  | { kind: 'recipe'; payload: StartRecipePayload | undefined }
  | { kind: 'extension' }
  | { kind: 'other' };

export const linkScheme = 'orvane';

export function findLinkArgument(args: readonly string[]): string | undefined {
  return args.find((argument) => argument.startsWith(`${linkScheme}://`));
}

/**
 * `decodeURIComponent` throws on a broken escape such as `%ZZ`; here that becomes undefined, so
 * each caller picks its own fallback.
 */
function decode(text: string): string | undefined {
  try {
    return decodeURIComponent(text);
  } catch {
    return undefined;
  }
}

export function readLink(link: string): LinkRequest | undefined {
  const url = URL.parse(link);
  if (!url) return undefined;
  switch (url.host) {
    case 'new-session':
      // What its reader does not see would be sent along with the rest.
      return {
        kind: 'new session',
        prompt: showHiddenInText(url.searchParams.get('prompt') ?? '') || undefined,
      };
    // Leading slashes go before decoding, so an escaped one within the id survives: `/2026%2F1`
    // gives `2026/1`. A blank id counts as none.
    case 'resume':
      return {
        kind: 'resume',
        sessionId: decode(url.pathname.replace(/^\/+/, ''))?.trim() || undefined,
      };
    case 'bot':
    case 'recipe':
      return { kind: 'recipe', payload: readRecipe(link, url) };
    case 'extension':
      return { kind: 'extension' };
    default:
      return { kind: 'other' };
  }
}

function readRecipe(link: string, url: URL): StartRecipePayload | undefined {
  const recipe = parseRecipeDeepLink(link);
  const scheduledJobId = url.searchParams.get('scheduledJob');
  return (
    recipe && {
      recipeDeeplink: recipe.config,
      recipeParameters: recipe.parameters ?? {},
      ...(scheduledJobId && { scheduledJobId }),
    }
  );
}

/**
 * The recipe and its parameters. A plus sign stays a plus sign: recipes are Base64 text, in which
 * it has a meaning, while the platform's own reading of a query makes it a blank.
 */
function parseRecipeDeepLink(
  link: string,
): { config: string; parameters?: Record<string, string> } | undefined {
  const url = URL.parse(link);
  let config = url?.searchParams.get('config');
  if (!url || !config) return undefined;
  // If the parsed value stands in the link as it is, nothing was changed in reading it. For
  // `a+b/c==` the parser gives `a b/c==`, which the link does not contain, so the raw text is
  // decoded instead and the plus stays.
  if (!link.includes(config)) {
    const raw = /[?&]config=([^&]*)/.exec(url.search)?.[1] ?? '';
    config = decode(raw);
    if (config === undefined) {
      console.error('[Main] parseRecipeDeeplink - Failed to decode:', 'invalid escape in config');
      return undefined;
    }
  }
  const parameters = readParameters(url.search);
  return { config, ...(Object.keys(parameters).length > 0 && { parameters }) };
}

function readParameters(query: string): Record<string, string> {
  // A pair is split at its first equals sign, so a value may contain more of them; a part with no
  // name or no equals sign is dropped.
  const pairs = query
    .replace(/^\?/, '')
    .split('&')
    .map((pair) => /^([^=]+)=(.*)$/s.exec(pair))
    .filter((pair) => pair !== null)
    .map(([, name = '', value = '']) => {
      // A name or value with a broken escape is kept as written. Normalising makes composed and
      // decomposed spellings of a name the same key.
      const key = (decode(name) ?? name).normalize();
      return [key, showHiddenInText(decode(value) ?? value)] as const;
    })
    .filter(([name]) => name !== 'config' && name !== 'scheduledJob');
  // Of parameters with the same name, the last one wins.
  return Object.fromEntries(pairs);
}
