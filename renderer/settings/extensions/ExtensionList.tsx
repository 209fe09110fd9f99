/*
 * Shows the configured extensions as cards in one grid, the enabled ones first and the disabled
 * ones after them. The whole list is first searched and sorted by findExtensions, then split by
 * the enabled flag, and each part that has members gets a heading with its count. It keeps no
 * state of its own: toggling and configuring go through the callbacks of the parent, and a card
 * changes its group once the parent passes a list with the new flag.
 */
import type { ConfiguredExtension } from '../../agent/extensions/extensions.ts';
import { classes } from '../../shell/classes.ts';
import { configKeyOf } from '../../shell/config/builtinExtensions.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { kindIcons } from '../../shell/kindIcons.ts';
import { EmptyState } from '../../shell/ui/EmptyState.tsx';
import { ExtensionGrid } from './ExtensionCard.tsx';
import { findExtensions } from './extensionCards.ts';
import { type ExtensionActions, ManagedExtension } from './ManagedExtension.tsx';

const messages = defineMessages({
  enabled: {
    id: 'extensionList.defaultExtensions',
    defaultMessage: 'Default Extensions ({count})',
  },
  disabled: {
    id: 'extensionList.availableExtensions',
    defaultMessage: 'Available Extensions ({count})',
  },
  noExtensions: { id: 'extensionList.noExtensions', defaultMessage: 'No extensions available' },
});

/**
 * The order here is the order on the page.
 */
const groups = [
  { enabled: true, title: messages.enabled, dot: 'bg-background-success' },
  { enabled: false, title: messages.disabled, dot: 'bg-border-tertiary' },
];

interface ExtensionListProps extends ExtensionActions {
  extensions: readonly ConfiguredExtension[];
  /**
   * Config keys, not names, so they are compared with what configKeyOf gives for an extension.
   */
  missingKeys: readonly string[];
  searchTerm: string;
}

export function ExtensionList({
  extensions,
  missingKeys,
  searchTerm,
  ...actions
}: ExtensionListProps) {
  const { formatMessage, locale } = useIntl();
  // Tests the list before the search, so a term without a match leaves an empty grid and not this
  // message.
  if (extensions.length === 0) {
    return <EmptyState icon={kindIcons.connector} title={formatMessage(messages.noExtensions)} />;
  }
  const found = findExtensions(extensions, searchTerm, locale);
  // One list for both groups, so that a card keeps the focus when it changes from one to the other.
  const items = groups.flatMap(({ enabled, title, dot }) => {
    // Filtering keeps the order of titles that findExtensions made, so neither group is sorted
    // again.
    const members = found.filter((extension) => extension.enabled === enabled);
    // A group without a match loses its heading too. With two enabled extensions of which the term
    // finds one, the heading counts 1.
    if (members.length === 0) return [];
    return [
      <li key={`group ${enabled}`} className="col-span-full mt-3">
        <h2 className="flex items-center gap-2 text-md font-semibold">
          <span aria-hidden className={classes('size-2 rounded-full', dot)} />
          {formatMessage(title, { count: members.length })}
        </h2>
      </li>,
      ...members.map((extension) => (
        <ManagedExtension
          key={configKeyOf(extension)}
          extension={extension}
          isMissing={missingKeys.includes(configKeyOf(extension))}
          {...actions}
        />
      )),
    ];
  });
  return <ExtensionGrid>{items}</ExtensionGrid>;
}
