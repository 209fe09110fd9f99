/*
 * Builds the label and logos that sum up the connected connectors and the user's own enabled
 * extensions. The built-in ones come first, so they take the few logo places before the user's
 * own.
 */
import { connectorCatalog, connectorIds } from '../../../shared/connectorCatalog.ts';
import type { ConfiguredExtension } from '../../agent/extensions/extensions.ts';
import { ConnectorLogo } from '../../channels/connectors/ConnectorLogo.tsx';
import { isUserExtension } from '../../channels/connectors/connectors.ts';
import type { ConnectorStatus } from '../../channels/connectors/connectorStatus.ts';
import { getExtensionDisplayName } from '../../shell/config/extensionNames.ts';

const MOST_LOGOS = 3;

/** The connectors in use, for the button that opens their list. */
export function summarizeConnectors(
  status: ConnectorStatus,
  extensions: readonly ConfiguredExtension[],
) {
  const own = extensions.filter((extension) => extension.enabled && isUserExtension(extension));
  const connectors = [
    ...connectorIds
      .filter((id) => status[id] === 'connected')
      .map((id) => ({ name: id, label: connectorCatalog[id].title, custom: false })),
    ...own.map((extension) => ({
      name: extension.name,
      label: getExtensionDisplayName(extension),
      custom: true,
    })),
  ];
  // Lets the caller tell that nothing is in use; a paused connector does not count.
  if (connectors.length === 0) return undefined;
  // Five connectors give three logos and +2. Three or fewer give zero or less, and no counter. The
  // label still names them all.
  const rest = connectors.length - MOST_LOGOS;
  return {
    label: connectors.map(({ label }) => label).join('、'),
    icons: (
      <>
        {connectors.slice(0, MOST_LOGOS).map((connector) => (
          <ConnectorLogo key={connector.name} {...connector} className="size-4" />
        ))}
        {rest > 0 && <span className="text-xs tabular-nums">+{rest}</span>}
      </>
    ),
  };
}
