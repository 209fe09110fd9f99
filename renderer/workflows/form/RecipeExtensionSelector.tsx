/*
 * Lets the user pick the extensions of a recipe from a searchable list. The selection belongs to
 * the parent; here it is merged with the configured extensions into entries, and a click on a row
 * sends back the selection that toggleRecipeExtension returns. Just the search text is local
 * state. ExtensionRow draws one entry and knows nothing of the list, which it reaches through
 * onToggle alone.
 */
import { useState } from 'react';
import type { RecipeExtension } from '../../agent/records/recipes.ts';
import { ExtensionIcon } from '../../settings/icons/OrvaneFeatureIcon.tsx';
import { useConfig } from '../../shell/config/ConfigContext.tsx';
import { formatExtensionName, lookupExtensionDisplay } from '../../shell/config/extensionNames.ts';
import { useIntl } from '../../shell/i18n.ts';
import { Input } from '../../shell/ui/Input.tsx';
import { Switch } from '../../shell/ui/Switch.tsx';
import { extensionPickerMessages as texts } from './pickerMessages.ts';
import {
  listRecipeExtensions,
  type RecipeExtensionEntry,
  toggleRecipeExtension,
} from './recipeExtensions.ts';

interface RecipeExtensionSelectorProps {
  /**
   * Compared by name throughout: the name decides whether a row is marked as selected and also
   * serves as its key, so names should be unique among the entries.
   */
  selectedExtensions: readonly RecipeExtension[];
  /**
   * Receives the complete new selection, not the one extension that was switched.
   */
  onExtensionsChange: (extensions: RecipeExtension[]) => void;
  /** Without a choice the recipe has the usual ones. */
  hasDefault?: boolean;
}

export function RecipeExtensionSelector({
  selectedExtensions,
  onExtensionsChange,
  hasDefault = true,
}: RecipeExtensionSelectorProps) {
  const { formatMessage } = useIntl();
  const { extensionsList } = useConfig();
  // Also decides which message an empty list gets: with a search text nothing was found, without
  // one nothing is available.
  const [search, setSearch] = useState('');
  // The search narrows these rows only. The count above the list is taken from the selection
  // itself, so it does not drop while the user searches.
  const entries = listRecipeExtensions(extensionsList, selectedExtensions, search);
  // A set of names, built once per render, spares each row a walk through the selection.
  const selected = new Set(selectedExtensions.map(({ name }) => name));
  const searchLabel = formatMessage(texts.searchPlaceholder);
  return (
    <section className="grid gap-2">
      <div>
        <h3 className="text-sm">{formatMessage(texts.label)}</h3>
        {hasDefault && (
          <p className="text-xs text-text-tertiary">{formatMessage(texts.description)}</p>
        )}
      </div>
      <Input
        aria-label={searchLabel}
        placeholder={searchLabel}
        value={search}
        onChange={({ target }) => setSearch(target.value)}
      />
      <output className="text-right text-xs text-text-secondary">
        {formatMessage(texts.extensionsSelected, { count: selectedExtensions.length })}
      </output>
      {entries.length > 0 ? (
        <ul className="max-h-[300px] overflow-y-auto rounded-md border">
          {entries.map((extension) => (
            <ExtensionRow
              key={extension.name}
              extension={extension}
              isSelected={selected.has(extension.name)}
              onToggle={() =>
                onExtensionsChange(toggleRecipeExtension(selectedExtensions, extension))
              }
            />
          ))}
        </ul>
      ) : (
        <p className="rounded-md border px-3 py-4 text-center text-sm text-text-secondary">
          {formatMessage(search ? texts.noExtensionsFound : texts.noExtensionsAvailable)}
        </p>
      )}
    </section>
  );
}

interface ExtensionRowProps {
  extension: RecipeExtensionEntry;
  isSelected: boolean;
  onToggle: () => void;
}

function ExtensionRow({ extension, isSelected, onToggle }: ExtensionRowProps) {
  // The entry's own description is not certain to be a string, hence the type check further down.
  const { name, description: own } = extension;
  const known = lookupExtensionDisplay(name)?.description;
  // The description from the lookup wins over the entry's own. If neither gives a text the result
  // is empty, and the tooltip falls back to the name.
  const description = known ?? (typeof own === 'string' ? own : '');
  return (
    <li className="relative flex items-center gap-3 px-3 py-2 not-first:border-t hover:bg-background-secondary">
      <ExtensionIcon name={name} />
      <button
        type="button"
        aria-pressed={isSelected}
        title={description || name}
        className="min-w-0 flex-1 text-left after:absolute after:inset-0"
        onClick={onToggle}
      >
        <span className="block truncate text-sm">{formatExtensionName(name)}</span>
        <span className="block truncate text-xs text-text-secondary">{description}</span>
      </button>
      {/* The row is the control; this shows its state. */}
      <Switch variant="mono" checked={isSelected} aria-hidden tabIndex={-1} />
    </li>
  );
}
