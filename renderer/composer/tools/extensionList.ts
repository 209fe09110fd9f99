import type { ConfiguredExtension } from '../../agent/extensions/extensions.ts';
import { isUserExtension } from '../../channels/connectors/connectors.ts';
import { extensionDisplayInfo } from '../../settings/extensions/extensionCards.ts';
import { getExtensionDisplayName } from '../../shell/config/extensionNames.ts';

/** The tools of the agent, or what the user added as connectors of their own. */
export type ExtensionChoice = 'tools' | 'connectors';

/** The extensions through which the agent reaches the connectors; a connector switches them on. */
export const CHANNELS = 'orvane-channels';
export const SORVEL = 'orvane-sorvel';

/** The extensions in `firstNames` come first. */
export function chooseExtensions<Entry extends ConfiguredExtension>(
  extensions: readonly Entry[],
  choice: ExtensionChoice,
  query: string,
  firstNames: ReadonlySet<string>,
): Entry[] {
  const wanted = query.trim().toLowerCase();
  const isShown = (extension: Entry) =>
    isUserExtension(extension) === (choice === 'connectors') &&
    extension.name !== CHANNELS &&
    extension.name !== SORVEL;
  const matches = (extension: Entry) =>
    [
      extension.name,
      getExtensionDisplayName(extension),
      extensionDisplayInfo(extension).description,
    ].some((text) => text.toLowerCase().includes(wanted));
  return extensions
    .filter((extension) => isShown(extension) && matches(extension))
    .sort(
      (a, b) =>
        Number(firstNames.has(b.name)) - Number(firstNames.has(a.name)) ||
        a.name.localeCompare(b.name),
    );
}
