/*
 * Draws one extension as a list item with icon, name, optional description and command, and a note
 * when its program is missing. `ExtensionGrid` supplies the list that these items belong in. The
 * card keeps no state; its switch and other controls come in as children.
 */
import type { ReactNode } from 'react';
import type { ConfiguredExtension } from '../../agent/extensions/extensions.ts';
import { getExtensionDisplayName } from '../../shell/config/extensionNames.ts';
import { ExtensionIcon } from '../icons/OrvaneFeatureIcon.tsx';
import { cardIdOf, extensionDisplayInfo } from './extensionCards.ts';
import { MissingNote } from './MissingNote.tsx';

/** The cards of whatever is switched on for new chats. */
export const ExtensionGrid = ({ children }: { children: ReactNode }) => (
  <ul className="grid grid-cols-[repeat(auto-fill,minmax(260px,1fr))] gap-3">{children}</ul>
);

interface ExtensionCardProps {
  extension: ConfiguredExtension;
  /** The agent does not have the program behind it. */
  isMissing: boolean;
  /** The command line or address, where extensions are managed. */
  command?: string | undefined;
  /** The switch, behind what else can be done. */
  children: ReactNode;
}

/**
 * The raw `extension.name` identifies the extension for the element id, the icon and the missing
 * note, while the display name is only for reading. Long texts are cut off by the styles, so each
 * is repeated in full as a `title`. An empty description or command leaves out its element.
 */
export function ExtensionCard({ extension, isMissing, command, children }: ExtensionCardProps) {
  const name = getExtensionDisplayName(extension);
  const { description } = extensionDisplayInfo(extension);
  return (
    <li
      id={cardIdOf(extension.name)}
      className="flex min-w-0 flex-col gap-1.5 rounded-lg border bg-background-primary px-4 py-3"
    >
      <div className="flex h-6 items-center gap-2">
        <ExtensionIcon name={extension.name} />
        <h3 className="min-w-0 flex-1 truncate text-md font-semibold" title={name}>
          {name}
        </h3>
        {children}
      </div>
      {description && (
        <p
          className="line-clamp-3 text-sm text-pretty wrap-anywhere text-text-secondary"
          title={description}
        >
          {description}
        </p>
      )}
      {command && (
        <code
          className="line-clamp-2 font-mono text-xs break-all text-text-tertiary"
          title={command}
        >
          {command}
        </code>
      )}
      {isMissing && <MissingNote name={extension.name} />}
    </li>
  );
}
