/*
 * Turns extension records into the entries a recipe may hold, and works out the list to pick from
 * and the choice after a toggle. Configured and chosen extensions both pass through
 * toRecipeExtensionEntry on their way into the list, so kinds that are not offered and records
 * without a name drop out. The lists passed in are not changed; callers get new ones.
 */
import { withoutHiddenInText } from '../../../shared/hiddenCharacters.ts';
import type { RecipeExtension } from '../../agent/records/recipes.ts';
import { normalizeExtensionKey } from '../../shell/config/extensionNames.ts';

/** What a recipe says of an extension, by its kind. Other kinds are not offered. */
const keptFields = new Map(
  Object.entries({
    builtin: 'name description display_name timeout bundled available_tools type enabled',
    platform: 'name description display_name bundled available_tools type enabled',
    stdio:
      'name description cmd args envs env_keys timeout cwd bundled available_tools type enabled',
    streamable_http:
      'name description uri envs env_keys headers timeout socket client_id client_secret_key scopes bundled available_tools type enabled',
  }).map(([kind, fields]) => [kind, fields.split(' ')]),
);

export type RecipeExtensionEntry = RecipeExtension & { readonly name: string };

export function toRecipeExtensionEntry(
  extension: RecipeExtension,
): RecipeExtensionEntry | undefined {
  const { type, name } = extension;
  const fields = keptFields.get(type);
  if (!fields || name === undefined) return undefined;
  // An available_tools that is empty or null is left out, since neither has a length above 0;
  // ['a'] stays. Other fields are kept even when null.
  const isKept = (field: string) => {
    const value = extension[field];
    return value !== undefined && !(field === 'available_tools' && !Object(value).length);
  };
  const kept = fields.filter(isKept).map((field) => [field, extension[field]]);
  return { ...Object.fromEntries(kept), type, name };
}

/** The configured extensions, and chosen ones no longer configured. The chosen ones come first. */
export function listRecipeExtensions(
  configured: readonly RecipeExtension[],
  chosen: readonly RecipeExtension[],
  search: string,
): RecipeExtensionEntry[] {
  const entries = new Map<string, RecipeExtensionEntry>();
  // The chosen ones come second, so for a name in both lists the recipe's own entry replaces the
  // configured one and counts as enabled.
  for (const extension of [
    ...configured,
    ...chosen.map((entry) => ({ ...entry, enabled: true })),
  ]) {
    const entry = toRecipeExtensionEntry(extension);
    if (entry) entries.set(entry.name, entry);
  }
  const isChosen = ({ name }: RecipeExtensionEntry) => chosen.some((entry) => entry.name === name);
  const wanted = search.toLowerCase();
  // An empty search finds every entry. In the sort, a chosen entry against one that is not gives 0
  // - 1 = -1 and goes first; otherwise the name decides.
  return [...entries.values()]
    .filter(({ name, description }) =>
      [name, description].some(
        (text) => typeof text === 'string' && text.toLowerCase().includes(wanted),
      ),
    )
    .sort(
      (first, second) =>
        Number(isChosen(second)) - Number(isChosen(first)) || first.name.localeCompare(second.name),
    );
}

/** The chosen extensions that the user has switched off. */
export function findSwitchedOff<Configured extends { name: string; enabled: boolean }>(
  configured: readonly Configured[],
  chosen: readonly RecipeExtension[],
): Configured[] {
  // Looser than the exact names compared in the other functions: both sides go through the same
  // two steps before they are matched.
  const keyOf = (name = '') => normalizeExtensionKey(withoutHiddenInText(name));
  const keys = new Set(chosen.map(({ name }) => keyOf(name)));
  return configured.filter(({ name, enabled }) => !enabled && keys.has(keyOf(name)));
}

export function toggleRecipeExtension(
  chosen: readonly RecipeExtension[],
  extension: RecipeExtensionEntry,
): RecipeExtension[] {
  const others = chosen.filter(({ name }) => name !== extension.name);
  // A shorter list means the extension was chosen, and it is now removed.
  if (others.length < chosen.length) return others;
  // Being in the list is what makes an extension chosen, so enabled is not stored with it.
  const { enabled: _enabled, ...entry } = extension;
  return [...chosen, entry];
}
